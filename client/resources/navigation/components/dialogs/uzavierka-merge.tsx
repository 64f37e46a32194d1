import './uzavierka-merge.css';
import { Button } from '@mantine/core';
import { useEffect, useState } from 'react';
import { addresseeOf, payerName } from 'shared/payers';
import type { Register, RegisterRow } from '#reducers/closing';
import { Dialog } from '#resources/components/dialog.tsx';
import type { ChoiceAction } from '#resources/navigation/components/dialogs/choice.tsx';
import type { DialogProps } from '#services/dialogs';

interface UzavierkaMergeModel {
  readonly title: string;
  /** "merge" overwrites what is closed already, "finalize" closes the month. */
  readonly mode: 'merge' | 'finalize';
  readonly sequenceRegister: Register;
  /** What the new computation came to. */
  readonly tempRegister?: Register | undefined;
  /** The doctors that the closing is limited to. */
  readonly targetLekarList?: readonly string[] | undefined;
  /** The number of the next invoice. */
  readonly nextSeq?: string | undefined;
  readonly actions: readonly ChoiceAction[];
}

/** One payer, with what the user wants to happen to his batches. */
export interface PayerChoice {
  readonly zp: string;
  readonly label: string;
  readonly alreadyFinalized: boolean;
  readonly faCount: number;
  readonly doCopy: boolean;
  readonly doFinalize: boolean;
}

/** The payers about whom there is something to decide: insurers by their codes, then the others. */
function undecidedPayers({ mode, sequenceRegister, tempRegister, targetLekarList = [] }: Omit<UzavierkaMergeModel, 'title' | 'actions'>) {
  const { list } = sequenceRegister;
  const known = new Set(list.map(({ val }) => val));
  const added = mode === 'merge' ? (tempRegister?.list ?? []).filter(({ val }) => !known.has(val)) : [];
  const isWanted = ({ targetLekarList: doctors }: RegisterRow) =>
    targetLekarList.length === 0 || !doctors || doctors.some((doctor) => targetLekarList.includes(doctor));
  const rows = [...list.filter(({ _final }) => Boolean(_final) === (mode === 'merge')), ...added].filter(isWanted);

  const payers = new Map<string, PayerChoice>();
  for (const { zp, needsFa, _final } of rows) {
    const first = { zp, label: payerName(zp, 'short'), alreadyFinalized: false, faCount: 0, doCopy: true, doFinalize: true };
    const payer = payers.get(zp) ?? first;
    payers.set(zp, { ...payer, faCount: payer.faCount + (needsFa ? 1 : 0), ...(_final && { doCopy: false, alreadyFinalized: true }) });
  }
  const all = [...payers.values()];
  const codeOf = ({ zp }: PayerChoice) => Number(addresseeOf(zp));
  const isInsurer = ({ zp }: PayerChoice) => /^\d+$/.test(addresseeOf(zp));
  const insurers = all.filter(isInsurer).sort((one, other) => codeOf(one) - codeOf(other));
  return [...insurers, ...all.filter((payer) => !isInsurer(payer))];
}

/** Asks for which payers a month is to be closed, or overwritten where it is closed already. */
export function UzavierkaMerge({ model, dialog }: DialogProps<UzavierkaMergeModel, readonly PayerChoice[]>) {
  const [payers, setPayers] = useState(() => undecidedPayers(model));
  const isEmpty = payers.length === 0;
  useEffect(() => {
    if (isEmpty) dialog.cancel();
  }, [isEmpty, dialog]);
  const { title, mode, nextSeq, actions } = model;
  const isMerge = mode === 'merge';
  const member = isMerge ? 'doCopy' : 'doFinalize';
  /** What is to be billed apart, or no more, leaves one of an insurer's batches for the other: overwritten alone, that would have it, too. */
  const tick = (zp: string, isTicked: boolean) => {
    const isMeant = (payer: PayerChoice) => payer.zp === zp || (isMerge && isTicked && addresseeOf(payer.zp) === addresseeOf(zp));
    setPayers(payers.map((payer) => (isMeant(payer) ? { ...payer, [member]: isTicked } : payer)));
  };
  const footer = (
    <>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      {actions.map(({ id, title: label, focus }) => (
        <Button key={id} data-focus={focus || undefined} onClick={() => dialog.ok(payers)}>
          {label}
        </Button>
      ))}
    </>
  );
  return (
    <Dialog dialog={dialog} header={title} footer={footer}>
      <p>
        {isMerge
          ? 'Aj uzavreté ZP je možné prepísať. Čísla faktúr budú zachované.'
          : 'Pokiaľ je to potrebné, máte možnosť uzavrieť len vybrané časti.'}
      </p>
      <table className="uzavierka-merge">
        <thead>
          <tr>
            <th>ZP (odberateľ)</th>
            <th>{isMerge ? 'Prepísať?' : 'Uzavrieť?'}</th>
          </tr>
        </thead>
        <tbody>
          {payers.map((payer) => (
            <tr key={payer.zp}>
              <td>
                <b>{payer.label}</b>
                <div>počet faktúr: {payer.faCount}</div>
              </td>
              <td>
                <label>
                  <input
                    type="checkbox"
                    aria-label={payer.label}
                    checked={payer[member]}
                    onChange={({ target }) => tick(payer.zp, target.checked)}
                  />
                  {isMerge && payer.alreadyFinalized && ' už uzavreté, prepísať?'}
                </label>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {!isMerge && nextSeq && <p className="attention">Ďalšie číslo FA bude "{nextSeq}"!</p>}
    </Dialog>
  );
}
