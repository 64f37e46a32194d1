import type { HrDocument } from 'shared/records';
import { JSONToDekurz } from 'zavuvavez/data';
import { serPrepareNewHr, serSwitchCurrentSession } from '../../reducers/patient.ts';
import { patientDataModel, sessionDataModel } from '../../resources/models/live.ts';
import { openPage } from '../patients/page.ts';
import { sections, textOf } from './texts.ts';
import type { UnreliableServer } from './unreliable.ts';

/** A page whose line to the server can fail. Its editors write straight into the models. */
export async function openPractice(line: UnreliableServer) {
  const page = await openPage({ ...line.server, url: line.url });
  const { dispatch } = page.store;
  return {
    ...page,
    line,
    patientModel: patientDataModel,
    entryModel: sessionDataModel,
    newEntry: () => void dispatch(serPrepareNewHr({ switch: true })),
    openEntry: (sessionId: string) => void dispatch(serSwitchCurrentSession({ sessionId })),
    write: (text: string) => sessionDataModel.edit('content', JSONToDekurz(sections(text))),
    written: () => textOf({ data: sessionDataModel.dataToState().data } as Partial<HrDocument>),
    /** Asks the server itself, past the line. */
    async stored(path: string) {
      const { id: token } = await line.server.login();
      return (await line.server.call('GET', `/api/${path}`, { token })).body;
    },
  };
}
