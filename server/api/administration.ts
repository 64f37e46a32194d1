import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { configPzs } from '#api/months';
import { told } from '#errors';
import { readForm } from '#form';
import { needAdminAccount, recordOf, sessionOf } from '#http';
import type { Practice } from '#practice';
import { indexPatients } from '#search';

/** Work on the practice's data as a whole. */
export function administrationRoutes(api: FastifyInstance, { accounts, db, log }: Practice): void {
  api.post('/terminologyadmin/index/build', async (request) => {
    needAdminAccount(request);
    if (recordOf(request.body).sourceId !== 'pacient') throw told(501, 'Index iných zdrojov sa prestavovať nedá.');
    return { indexed: indexPatients(db, true) };
  });

  /** After a damage of the disk what is found through an index may be missing, though it is there. */
  api.get('/customs/rebuild-views', async (request) => {
    needAdminAccount(request);
    db.exec('REINDEX');
    return {};
  });

  /** Log files of the users' computers, kept beside the server's own for the support: the last ones of each user. */
  api.post('/system/upload-logs', async (request) => {
    const { files } = await readForm(request);
    const folder = join(dirname(log.file), encodeURIComponent(sessionOf(request).account.userName));
    await mkdir(folder, { recursive: true });
    for (const name of ['ui', 'renderer', 'ezdravie', 'ezdravieStats']) {
      if (files[name]) await writeFile(join(folder, `${name}.log`), files[name].content);
    }
    return {};
  });

  /** The identities and providers that the practice works with. */
  api.get('/customs/config-pzs-users', async () => configPzs({ accounts }));
}
