import { Button, NativeSelect } from '@mantine/core';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { foldText } from 'shared/search-text';
import { globalState } from '#libs/store';
import { selListOfBillTo } from '#reducers/app';
import { selCurrentUserIco } from '#reducers/current-user';
import { selLastMonths } from '#reducers/month';
import { Dialog } from '#resources/components/dialog.tsx';
import { postRemoteDavka } from '#sagas/apis/md-month';
import type { DialogProps } from '#services/dialogs';

interface MonthRemoteModel {
  readonly title: string;
  /** What is sent, in words. */
  readonly contentType: string;
}

/** The only insurer that takes batches this way. */
const INSURER = '24';
const NOTHING = { value: '', label: 'vyberte hodnotu zo zoznamu', disabled: true };

/** A caption with the letter marked that leads to its field together with Alt. */
function marked(caption: string, letter: string): ReactNode {
  const at = foldText(caption).indexOf(letter);
  const [before, its, after] = at < 0 ? [`${caption} `, letter, ''] : [caption.slice(0, at), caption[at], caption.slice(at + 1)];
  return (
    <>
      {before}
      <u>{its}</u>
      {after}
    </>
  );
}

/** Has the server check a closed batch, or send it to the insurer. What it answers is shown as it comes. */
export function MonthRemoteZp({ model: { title, contentType }, dialog }: DialogProps<MonthRemoteModel, never>) {
  const [{ payers, months }] = useState(() => {
    const state = globalState();
    return {
      payers: selListOfBillTo(state).filter(({ code }) => code === INSURER),
      months: selLastMonths(state, selCurrentUserIco(state) ?? '', 2),
    };
  });
  const [billTo, setBillTo] = useState('');
  const [monthId, setMonthId] = useState('');
  const [answer, setAnswer] = useState('');
  const [isAsking, setAsking] = useState(false);
  const payer = useRef<HTMLSelectElement>(null);
  const month = useRef<HTMLSelectElement>(null);

  /** One at a time: what is on its way to the insurer must not go there twice. */
  const ask = async (action: string) => {
    if (isAsking) return;
    setAsking(true);
    const given = await postRemoteDavka(billTo, monthId, action, {});
    // Errors have no members that JSON would show.
    setAnswer(JSON.stringify(given instanceof Error ? { ...given, message: given.message } : given, null, 2) ?? '');
    setAsking(false);
  };
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const field = event.altKey ? { p: payer, m: month }[foldText(event.key)] : undefined;
      if (!field) return;
      event.preventDefault();
      field.current?.focus();
    };
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, []);
  const footer = (
    <>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button variant="default" data-disabled={isAsking} onClick={() => void ask('check')}>
        Kontrola
      </Button>
      <Button data-disabled={isAsking} onClick={() => void ask('send')}>
        Odoslať
      </Button>
    </>
  );
  return (
    <Dialog dialog={dialog} header={title} footer={footer}>
      <p>
        Dáta typu <code>{contentType}</code> sú pripravené.
      </p>
      <div style={{ display: 'flex', gap: '1rem' }}>
        <NativeSelect
          ref={payer}
          label={marked('Zdravotná poisťovňa/Platiteľ', 'p')}
          value={billTo}
          onChange={({ currentTarget }) => setBillTo(currentTarget.value)}
          data={[NOTHING, ...payers.map(({ code, v }) => ({ value: code, label: `${code} - ${v}` }))]}
        />
        <NativeSelect
          ref={month}
          label={marked('Mesiac', 'm')}
          value={monthId}
          onChange={({ currentTarget }) => setMonthId(currentTarget.value)}
          data={[NOTHING, ...months.map((month) => ({ value: month, label: month }))]}
        />
      </div>
      <pre style={{ whiteSpace: 'pre-wrap' }}>{answer}</pre>
    </Dialog>
  );
}
