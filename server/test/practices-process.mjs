// Serves practices to the tests of one file. An error that nobody has caught ends it, as it ends the server.
import { servePractice } from '../../dist/server/serve-practice.js';

process.umask(0o077);

const output = { error: console.error, user: () => {} };
const served = new Map();

const tasks = {
  async open(id, options) {
    served.set(id, await servePractice(options, output));
    return { port: served.get(id).port };
  },
  async close(id) {
    await served.get(id)?.close();
    served.delete(id);
  },
};

process.on('message', async ({ task, id, ...options }) => {
  const answer = await tasks[task](id, options).catch((error) => ({ error: error.stack }));
  process.send({ id, ...answer });
});
process.on('disconnect', () => process.exit());
