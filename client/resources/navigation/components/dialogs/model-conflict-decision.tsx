import { hrStates, testHrState } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import type { HrDocument, PatientRecord } from 'shared/records';
import { type ChoiceAction, ChoiceDialog, type ChoiceModel } from '#resources/navigation/components/dialogs/choice.tsx';
import type { DialogProps } from '#services/dialogs';

/** A save that the server refused, since somebody else had changed the record meanwhile. */
export interface ConflictModel extends ChoiceModel {
  readonly refType?: string;
  readonly clientData?: Partial<HrDocument & PatientRecord>;
  readonly serverData?: Partial<HrDocument>;
  readonly clientSparkId?: string;
  readonly serverSparkId?: string;
  readonly clientMt?: string;
  readonly serverMt?: string;
  /** The versions that the live model and the store hold. */
  readonly mt?: string | null;
  readonly storeMt?: string | null;
}

const format = (time: string | undefined, pattern: string) => (time ? formatDate(new Date(time), pattern) : '');

function headingOf({ refType, clientData = {}, serverData = {} }: ConflictModel): string {
  if (refType === 'patient') return `pacient: ${clientData.lastName ?? ''} "${clientData.firstName ?? ''}"`;
  if (refType !== 'hr' && refType !== 'hr-r') return '';
  const { time, summary, state } = clientData;
  const entry = `dekurz: ${format(time, 'DD.MM.YYYY HH:mm')} "${summary || 'bez názvu'}" {state:${state ?? ''}/${serverData.state ?? ''}}`;
  return refType === 'hr' ? entry : `výkazníctvo: ${entry}`;
}

const EXACT = 'DD.MM.YY HH:mm:ss';

export function ModelConflictDecision({ model, dialog }: DialogProps<ConflictModel, ChoiceAction>) {
  const { serverData, serverSparkId, clientSparkId, serverMt, clientMt, mt, storeMt } = model;
  return (
    <ChoiceDialog model={model} dialog={dialog}>
      <p>
        <b>{headingOf(model)}</b>
      </p>
      <p>Pokúšate sa o zmeny na dokumente, na ktorom momentálne sa pracuje alebo je otvoreny na inom počitači.</p>
      <p>Po uložení si budete vedieť vybrať ktorú verziu dekurzu ponechať.</p>
      {testHrState(serverData?.state, hrStates.canceled) && (
        <p>
          <b>Medzitým bol dekurz stornovaný. Ak ponecháte svoju verziu, znova platí a bude sa účtovať.</b>
        </p>
      )}
      <table>
        <thead>
          <tr>
            <th />
            <th>
              niekto iný <small>{serverSparkId}</small>
            </th>
            <th>
              vy <small>{clientSparkId}</small>
            </th>
          </tr>
        </thead>
        <tbody>
          <tr>
            <th>čas kedy začali zmeny</th>
            <td>
              {format(serverMt, EXACT)}
              <br />
              <small>{serverMt}</small>
            </td>
            <td>
              {format(clientMt, EXACT)}
              <br />
              <small>
                {mt} / {storeMt}
              </small>
            </td>
          </tr>
        </tbody>
      </table>
    </ChoiceDialog>
  );
}
