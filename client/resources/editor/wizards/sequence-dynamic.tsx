import './wizards.css';
import { Button, TextInput } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import {
  buildSequenceDef,
  isOfLaterYear,
  parseSequenceComponents,
  parseSequenceParts,
  sequenceHelp,
  sequenceParseResult,
  sequenceResolvePattern,
  updateVars,
} from 'shared/clever-sequence';
import { formatDate, toDate } from 'shared/dates';
import { htmlToText } from 'zavuvavez/clean-html';
import type { FieldSequenceDynamic } from 'zavuvavez/fields/sequence';
import { handleErrorFromApi } from '#libs/report-error';
import { globalState } from '#libs/store';
import { selCurrentPzsSequences } from '#reducers/current-user';
import { Dialog } from '#resources/components/dialog.tsx';
import { Html } from '#resources/components/html.tsx';
import { highliteHotkey, useAltKeys } from '#resources/converters/highlite-hotkey.tsx';
import type { WizardModel } from '#resources/editor/wizards';
import { isInt } from '#resources/validation/sharedValidationRules';
import { fetchSequence, postSequence, setN } from '#sagas/apis/md-doklad';
import { Busy } from '#services/Busy';
import type { DialogProps } from '#services/dialogs';

/** The series of the document, and the day that its numbers name. */
function seriesOf({ field, sectionData: { cs, dodanie } }: WizardModel) {
  const name = String(cs?.props.name ?? 'fa0');
  const definition = selCurrentPzsSequences(globalState())?.[name]?.pattern ?? '';
  const pattern = String(cs?.props.pattern ?? '') || parseSequenceParts(definition).pattern;
  return { name, pattern, date: toDate((field as FieldSequenceDynamic).dateValue ?? dodanie?.props.value) };
}

/** What a number says beside its day: its place in the series, and the parts that people change. */
function read(pattern: string, number: string) {
  const result = sequenceParseResult(pattern, number);
  return result.test ? updateVars(result) : undefined;
}

type Choice = 'both' | 'series' | 'document';

/** Gives a document its number. What the series proposes is taken only when it is confirmed, so that none is left out or given twice. */
export default function SequenceDynamic({ model, dialog }: DialogProps<WizardModel, object>) {
  const [{ name, pattern, date }] = useState(() => seriesOf(model));
  const [before] = useState(() => {
    const present = htmlToText(model.sectionData.cs?.value ?? '').trim();
    return date && isOfLaterYear(pattern, present, date) ? '' : present;
  });
  const [number, setNumber] = useState(before);
  const [serial, setSerial] = useState(() => String(read(pattern, before)?.n ?? ''));
  /** Where the number comes from. */
  const [source, setSource] = useState<'document' | 'series' | 'user'>(before ? 'document' : 'series');
  const day = date?.toISOString();
  const { needsDate } = parseSequenceComponents(pattern);
  const field = useRef<HTMLInputElement>(null);
  const confirmButton = useRef<HTMLButtonElement>(null);
  const isOpen = useRef(true);

  const ask = async <T,>(work: () => Promise<T>): Promise<T | undefined> => {
    Busy.on(false);
    try {
      return await work();
    } catch (error) {
      await handleErrorFromApi('SequenceDynamic', error);
      return undefined;
    } finally {
      Busy.off();
    }
  };

  const asked = useRef(0);
  const propose = async () => {
    asked.current += 1;
    const own = asked.current;
    const next = await ask(() => fetchSequence(name, pattern, needsDate ? day : undefined, 0, true, true));
    // Whoever has typed meanwhile has chosen.
    if (!isOpen.current || asked.current !== own || !next) return;
    setSource('series');
    setNumber(next);
    setSerial(String(read(pattern, next)?.n ?? ''));
  };

  const type = (text: string) => {
    setSerial(text);
    if (!text.trim()) return void propose();
    asked.current += 1;
    const parts = read(pattern, number);
    if (!isInt(text) || (number && !parts)) return;
    setSource('user');
    setNumber(sequenceResolvePattern(pattern, Number(text), date, parts?.vars));
  };

  const problems = {
    date: needsDate && !date ? 'Referenčný dátum nie je známy' : undefined,
    serial: isInt(serial) ? undefined : 'poradové číslo musí byť číselný údaj',
    number: read(pattern, number) ? undefined : 'nesprávny formát',
  };

  const confirm = async (choice: Choice) => {
    if (Object.values(problems).some(Boolean)) return;
    const write = (onlyForward: boolean) =>
      ask(async () => {
        await setN(null, name, pattern, Number(serial), { date: day, onlyForward });
        return number;
      });
    const take = () =>
      ask(async () => (await postSequence(buildSequenceDef({ name, pattern }), day ?? new Date().toISOString(), 0, 1, true))[0]);
    const isDone =
      choice === 'series'
        ? await write(false)
        : source === 'series'
          ? await take()
          : source === 'user' && choice === 'both'
            ? await write(true)
            : number;
    if (!isDone) confirmButton.current?.focus();
    else if (choice === 'series') dialog.cancel();
    else dialog.ok(isDone as unknown as object);
  };

  useAltKeys(dialog, [
    ['p', () => field.current?.select()],
    ['n', () => confirm('series')],
    ['d', () => confirm('document')],
  ]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a document without a number is offered one as the dialog opens
  useEffect(() => {
    isOpen.current = true;
    if (!before) void propose();
    return () => {
      isOpen.current = false;
    };
  }, []);

  return (
    <Dialog
      dialog={dialog}
      header="Číslo dokladu"
      className="wizard"
      onSubmit={() => void confirm('both')}
      footer={
        <>
          <Button variant="default" onClick={() => dialog.cancel()}>
            Zrušiť
          </Button>
          <Button variant="default" title="Alt+N" onClick={() => confirm('series')}>
            Len zapíš
          </Button>
          <Button variant="default" title="Alt+D" onClick={() => confirm('document')}>
            Len vložiť
          </Button>
          <Button ref={confirmButton} data-focus title="Ctrl+Enter" onClick={() => confirm('both')}>
            Potvrdiť
          </Button>
        </>
      }
    >
      <div className="form-grid">
        <TextInput className="w3" label="Dátum" readOnly value={date ? formatDate(date, 'DD.MM.YY') : ''} error={problems.date} />
        <TextInput
          ref={field}
          className="w3"
          label={highliteHotkey('Poradové číslo:', 'p')}
          autoComplete="off"
          inputMode="numeric"
          value={serial}
          error={problems.serial}
          onChange={({ currentTarget }) => type(currentTarget.value)}
        />
        <TextInput className="w6" label="Číslo dokladu" readOnly value={number} error={number ? problems.number : undefined} />
      </div>
      <p>Zmažte "Poradové číslo" a nastaví sa nasledovné číslo z radu.</p>
      <Html text={sequenceHelp(pattern) ?? ''} />
    </Dialog>
  );
}
