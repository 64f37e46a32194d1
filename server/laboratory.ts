import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { LAB_SERVICE, LabCatalogue, type LabCatalogueIndex } from 'shared/lab-catalogue';

interface Source {
  /** The practice's own folder. What its laboratory has given stands there as "laboratory.json". */
  readonly data: string;
  readonly isMadeUp: boolean;
}

async function readCatalogue({ data, isMadeUp }: Source): Promise<LabCatalogueIndex | undefined> {
  const file = join(data, 'laboratory.json');
  if (existsSync(file)) return JSON.parse(readFileSync(file, 'utf8')) as LabCatalogueIndex;
  return isMadeUp ? (await import('#demo/laboratory')).madeUpCatalogue() : undefined;
}

/** The catalogue of the practice's laboratory: as a whole for pages that search it themselves, and for the questions of the others. */
export function serveLaboratory(app: FastifyInstance, source: Source): void {
  let loaded: Promise<{ readonly index: LabCatalogueIndex; readonly catalogue: LabCatalogue } | undefined> | undefined;
  const load = () => {
    loaded ??= readCatalogue(source).then((index) => index && { index, catalogue: new LabCatalogue(index) });
    loaded.catch(() => {
      loaded = undefined; // the file can be mended while the server runs
    });
    return loaded;
  };
  app.get(`${LAB_SERVICE}/index.json`, async (_request, reply) => (await load())?.index ?? reply.code(404).send());
  app.route({
    method: ['GET', 'POST'],
    url: `${LAB_SERVICE}/*`,
    handler: async ({ url, method, body }, reply) => {
      const { pathname: path, searchParams: query } = new URL(url, 'http://localhost');
      const answer = (await load())?.catalogue.answerTo({ path, method, query });
      return answer ? answer(body) : reply.code(404).send();
    },
  });
}
