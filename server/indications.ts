import type { FastifyInstance } from 'fastify';
import { escapeHtml } from 'shared/escape-html';
import type { CodeLists } from '#code-lists';

interface Limited {
  readonly atc?: unknown;
  readonly po?: readonly string[];
}

/** Pages that say who may prescribe drugs of an ATC group. They hold what is public, so they need no login. */
export function serveIndications(app: FastifyInstance, codeLists: CodeLists): void {
  app.get<{ Params: { atc: string } }>('/public/indikacne-obmedzenia/:atc.html', async ({ params: { atc } }, reply) => {
    const group = codeLists.find('atc', atc);
    const limits = codeLists
      .all('liek')
      .map(({ payloadSlim }): Limited => ({ atc: payloadSlim?.ids?.atc, ...payloadSlim?.props }))
      .filter((drug) => drug.atc === group?.displayCode1);
    const fields = [...new Set(limits.flatMap(({ po }) => po ?? []))].sort();
    const text =
      fields.length > 0 ? `Predpisuje lekár s odbornosťou ${fields.join(', ')}.` : 'Pre túto skupinu nie sú známe žiadne obmedzenia.';
    const title = escapeHtml([group?.displayCode1 ?? atc, group?.displayName].filter(Boolean).join(' '));
    return reply
      .type('text/html; charset=utf-8')
      .send(
        `<!doctype html><html lang="sk"><meta charset="utf-8"><title>${title}</title><style>body{font:14px/20px Roboto,sans-serif;margin:24px}h1{font-size:18px}</style><h1>${title}</h1><p>${escapeHtml(text)}</p></html>`,
      );
  });
}
