import type { FastifyInstance, FastifyRequest } from 'fastify';
import { newId } from 'shared/new-id';
import { needAdmin, recordOf, textOf } from '#http';
import type { Practice } from '#practice';
import type { Task } from '#reminders';
import { TEMPLATES } from '#replication/access';

/** Reminders to patients. Administrators set them up. */
export function taskRoutes(api: FastifyInstance, { accounts, replicas, reminders }: Practice): void {
  /** Each call names its task in the body or in the query. */
  const taskOf = (request: FastifyRequest): Task => {
    needAdmin(accounts, request);
    const { fn } = { ...(request.query as object), ...(request.body as object | undefined) } as { fn?: unknown };
    return reminders.get(textOf(fn) ?? '');
  };

  api.get('/tasks/list', async (request) => {
    needAdmin(accounts, request);
    return reminders.list();
  });
  api.post('/tasks/create-task', async (request) => {
    needAdmin(accounts, request);
    const task = { ...recordOf(recordOf(request.body).data), _fn: newId() } as unknown as Task;
    reminders.put(task);
    return task;
  });
  /** The task keeps the template as it was; this takes it over as it is now. */
  api.post('/tasks/update-template', async (request) => {
    const task = taskOf(request);
    const template = await replicas.open(TEMPLATES).get((task.template as { _id: string })._id);
    reminders.put({ ...task, template });
    return {};
  });
  api.put('/tasks/toggle-disable', async (request) => {
    const task = taskOf(request);
    reminders.put({ ...task, disable: !task.disable });
    return { disable: !task.disable };
  });
  api.delete('/tasks/delete-task', async (request) => {
    reminders.remove(taskOf(request)._fn);
    return {};
  });
}
