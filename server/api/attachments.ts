import { createReadStream, statSync } from 'node:fs';
import { basename } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { typeOf } from '#attachments';
import { told } from '#errors';
import { readForm } from '#form';
import type { Practice } from '#practice';

interface Folder {
  Params: { folder?: string };
  Querystring: { depth?: unknown };
}
interface File {
  Params: { path: string; name: string };
}

const MOST_LEVELS = 10;

/** Files of patients and of the practice. A path is one part of the address, its slashes encoded. */
export function attachmentRoutes(api: FastifyInstance, { attachments, db }: Practice): void {
  api.get<Folder>('/attachments/list/:folder?', async ({ params, query }) =>
    attachments.list(params.folder ?? '', Math.min(Number(query.depth) || 1, MOST_LEVELS)),
  );
  api.get<Folder>('/attachments/info/:folder?', async ({ params }) => {
    const files = attachments.list(params.folder ?? '', MOST_LEVELS);
    const times = files.map(({ path }) => statSync(attachments.file(path.replace('md://', ''))).mtimeMs);
    return { count: files.length, lastFile: times.length > 0 ? new Date(Math.max(...times)).toISOString() : null };
  });
  api.get<File>('/attachments/download/:path', async ({ params }, reply) => {
    const file = attachments.file(params.path);
    const name = encodeURIComponent(basename(file));
    return reply
      .header('content-disposition', `attachment; filename*=UTF-8''${name}`)
      .header('x-content-type-options', 'nosniff')
      .type(typeOf(file))
      .send(createReadStream(file));
  });
  /** A copied section names the same file, so does an entry in the bin. */
  const isNamed = (path: string) =>
    db.get(
      `SELECT id FROM hr WHERE instr(record, '"md://') > 0 AND instr(record, ?) > 0 LIMIT 1`,
      JSON.stringify(`md://${path.split('/').filter(Boolean).join('/')}`),
    ) !== undefined;
  api.get<File>('/attachments/rename/:path/:name', async ({ params }) => {
    if (isNamed(params.path)) throw told(409, 'Súbor patrí k dekurzu, preto mu názov zostáva.');
    return attachments.rename(params.path, params.name);
  });
  api.delete<File>('/attachments/remove/:path', async ({ params }) => {
    if (isNamed(params.path)) throw told(409, 'Súbor patrí k dekurzu, preto zostáva.');
    attachments.remove(params.path);
    return {};
  });

  api.post<Folder>('/attachments/upload/:folder?', async (request) => {
    const { files } = await readForm(request);
    if (!files.file) throw told(400, 'Chýba súbor.');
    const folder = request.params.folder ?? '';
    const file = await attachments.store(folder, files.file);
    // The picture that stands for a file goes by its name, whatever that has become.
    const thumb = files.thumb && (await attachments.store(folder, { ...files.thumb, name: `thumb-${file.name}` }));
    return { files: { file, ...(thumb && { thumb }) } };
  });
  api.post('/attachments/upload-tmp', async (request) => {
    const { files } = await readForm(request);
    if (!files.file) throw told(400, 'Chýba súbor.');
    return attachments.storeTemporary(files.file);
  });
}
