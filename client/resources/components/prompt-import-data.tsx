import './prompt-import-data.css';
import { Textarea, TextInput } from '@mantine/core';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { isRecord } from 'shared/is-record';
import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { openPrompt } from '#libs/dialogs';
import { dispatch, globalState } from '#libs/store';
import { sagaImportVzor, selCurrentPatient, selCurrentPatientId, serImportPatient } from '#reducers/patient';
import { Dialog } from '#resources/components/dialog.tsx';
import { SubmitButtons } from '#resources/components/submit-buttons.tsx';
import { highliteHotkey, useAltKeys } from '#resources/converters/highlite-hotkey.tsx';
import { unpackExchangeBundle } from '#sagas/apis/md-patient';
import type { DialogProps } from '#services/dialogs';

interface PatientContent {
  readonly type: 'pacient';
  readonly msg: string;
  readonly data: Readonly<Record<string, unknown>>;
}
interface TemplatesContent {
  readonly type: 'vzor';
  readonly msg: string;
  readonly data: readonly object[];
}
type Content = PatientContent | TemplatesContent;

/** What a text brings; nothing when it is none of ours, or the password is wrong. Anybody can have written it. */
async function readContent(text: string, password: string): Promise<Content | undefined> {
  if (!text.trim()) return undefined;
  try {
    const bundle: unknown = await unpackExchangeBundle(text, password);
    if (!isRecord(bundle)) return undefined;
    const { type, data } = bundle;
    const msg = typeof bundle.msg === 'string' ? bundle.msg : '';
    if (type === 'pacient' && isRecord(data)) return { type, msg, data };
    if (type === 'vzor' && Array.isArray(data) && data.every(isRecord)) return { type, msg, data };
  } catch (error) {
    // Its words may quote what was decrypted.
    console.error('a text to be imported can not be read:', error instanceof Error ? error.name : 'unknown reason');
  }
  return undefined;
}

function entriesIn({ __: related }: PatientContent['data']): number {
  const { data } = isRecord(related) && isRecord(related.hrs) ? related.hrs : {};
  return Array.isArray(data) ? data.length : 0;
}

const overviewOf = ({ type, data }: Content): readonly (readonly [label: string, value: string])[] =>
  type === 'vzor'
    ? [
        ['typ', type],
        ['počet', String(data.length)],
      ]
    : [
        ['typ', type],
        ['obsahuje pacienta', data.code ? `áno (${String(data.lastName ?? '')})` : 'nie'],
        ['počet HR záznamov', String(entriesIn(data))],
      ];

type Target = 'current' | 'dummy' | 'included';
const targets: readonly (readonly [target: Target, label: string, key: string])[] = [
  ['current', 'použiť aktívneho', 'a'],
  ['dummy', 'vytvoriť dočasného', 'v'],
  ['included', 'z importu', 'i'],
];

/** Between whom the user can choose. A patient whom the bundle brings, and who isn't open, is the only one that is meant. */
function choiceFor(data: PatientContent['data'], open: { readonly code?: string | null } | undefined): readonly Target[] {
  if (data.code && data.code !== open?.code) return [];
  return open ? ['current', 'dummy'] : ['dummy'];
}

const goOn = <p style={{ textAlign: 'center' }}>Pokračovať?</p>;
const isConfirmed = async (body: ReactNode) => !(await openPrompt({ body: <div>{body}</div> })).wasCancelled;

const WRONG = 'Nezadali ste správne heslo, alebo ste zadali neplatné dáta pre import.';
const LAST_LETTER = 250;

export interface ImportModel {
  readonly title: string;
  readonly clipboardContent?: string;
}

/** Takes over what another installation has exported: a patient, entries, or templates. */
export function PromptImportData({ model, dialog }: DialogProps<ImportModel, void>) {
  const [text, setText] = useState(model.clipboardContent ?? '');
  const [password, setPassword] = useState('');
  const [content, setContent] = useState<Content>();
  const [problem, setProblem] = useState('');
  const [chosen, setChosen] = useState<Target>();
  const [surname, setSurname] = useState('');
  const [open] = useState(() => ({ id: selCurrentPatientId(globalState()), patient: selCurrentPatient(globalState()) }));
  const fileField = useRef<HTMLInputElement>(null);
  const passwordField = useRef<HTMLInputElement>(null);
  const isImporting = useRef(false);

  // Each password costs a moment of hard work, so the text is read once for all who ask.
  const last = useRef<{ readonly text: string; readonly password: string; readonly content: Promise<Content | undefined> }>(undefined);
  const read = () => {
    if (last.current?.text !== text || last.current.password !== password)
      last.current = { text, password, content: readContent(text, password) };
    return last.current.content;
  };
  const isTouched = useRef(Boolean(text));
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever what is read changes
  useEffect(() => {
    if (!isTouched.current) return;
    let isLate = false;
    const show = async () => {
      const found = await read();
      if (isLate) return;
      setContent(found);
      setProblem(found ? '' : text.trim() ? WRONG : 'Údaj musí byť vyplnený');
    };
    const timer = setTimeout(() => void show(), password ? LAST_LETTER : 0);
    return () => {
      isLate = true;
      clearTimeout(timer);
    };
  }, [text, password]);
  const change = (next: string, nextPassword: string) => {
    isTouched.current = true;
    if (next !== text || nextPassword !== password) setContent(undefined);
    setText(next);
    setPassword(nextPassword);
  };
  const takeFile = async (file: File | undefined) => {
    if (!file) return;
    try {
      change(await file.text(), '');
    } catch (error) {
      console.error('a file to be imported can not be read', error);
      setProblem(`Chyba pri čítaní súboru ${file.name}`);
    }
  };

  const targetIn = (data: PatientContent['data']): Target => {
    const choice = choiceFor(data, open.patient);
    return chosen && choice.includes(chosen) ? chosen : (choice[0] ?? 'included');
  };

  const importPatient = async (data: PatientContent['data']): Promise<boolean> => {
    const target = targetIn(data);
    const name = surname.trim();
    const isOverwritten = target === 'current' && Boolean(data.code);
    const question =
      target === 'dummy' ? (
        `Import vytvorí dočasného pacienta${name && ` menom '${name}'`}. Pokračovať?`
      ) : isOverwritten ? (
        <>
          <p>Import zmení pacienta, ktorého máte práve aktívneho. Ak ste robili nejaké zmeny, budú prepísané.</p>
          {goOn}
        </>
      ) : (
        <>
          <p>
            Import vytvorí len <b>samotné HR záznamy</b>. Tieto budú pridané k aktívnemu pacientovi.
          </p>
          {goOn}
        </>
      );
    if (target !== 'included' && !(await isConfirmed(question))) return false;
    const request = serImportPatient({
      patientJSON: data,
      handlePatient: isOverwritten ? 2 : 1,
      handleHr: 2,
      ...(target === 'dummy' && { createDummyPatient: name || true }),
    });
    // Somebody else may have been opened from outside meanwhile.
    dispatch(target === 'current' ? { ...request, place: { patientId: open.id } } : request);
    return true;
  };
  const submit = async () => {
    if (isImporting.current) return;
    isImporting.current = true;
    try {
      const found = await read();
      if (!found) setProblem(text.trim() ? WRONG : 'Údaj musí byť vyplnený');
      else if (found.type === 'vzor') {
        dispatch(sagaImportVzor({ dataJSON: found.data }));
        dialog.ok();
      } else if (await importPatient(found.data)) dialog.ok();
    } finally {
      isImporting.current = false;
    }
  };

  const choice = content?.type === 'pacient' ? choiceFor(content.data, open.patient) : [];
  useAltKeys(dialog, [
    ['s', () => fileField.current?.click()],
    ['h', () => passwordField.current?.focus()],
    ...targets.flatMap(([target, , key]) => (choice.includes(target) ? [[key, () => setChosen(target)] as const] : [])),
  ]);

  const footer = <SubmitButtons dialog={dialog} label="Importovať" isReady={Boolean(content)} onSubmit={() => void submit()} />;
  return (
    <Dialog
      dialog={dialog}
      className="import-data"
      header={model.title}
      footer={footer}
      onSubmit={(event) => matchesKey(hotkeyMap.dialogSubmit, event) && void submit()}
    >
      <Textarea
        className="data"
        label="Dáta"
        placeholder="Sem vložte dáta pre import"
        rows={5}
        spellCheck={false}
        data-focus
        value={text}
        error={problem}
        onChange={({ currentTarget }) => change(currentTarget.value, password)}
      />
      <label className="data">
        {highliteHotkey('zo súboru', 's')}{' '}
        <input
          ref={fileField}
          type="file"
          onChange={({ target }) => {
            const [file] = target.files ?? [];
            target.value = ''; // the same file can be chosen again
            void takeFile(file);
          }}
        />
      </label>
      {content && (
        <>
          <section aria-label="Obsah importu">
            <b>Obsah importu</b>
            <table>
              <tbody>
                {overviewOf(content).map(([label, value]) => (
                  <tr key={label}>
                    <th>{label}</th>
                    <td>
                      <code>{value}</code>
                    </td>
                  </tr>
                ))}
              </tbody>
            </table>
          </section>
          <section aria-label="Sprievodná správa">
            <b>Sprievodná správa</b>
            <p className="sent">{content.msg}</p>
          </section>
        </>
      )}
      <TextInput
        ref={passwordField}
        type="password"
        label={highliteHotkey('Heslo', 'h')}
        autoComplete="off"
        value={password}
        onChange={({ currentTarget }) => change(text, currentTarget.value)}
      />
      {content?.type === 'pacient' && (
        <fieldset>
          <legend>Vytvorenie pacienta</legend>
          {targets.map(([target, label, key]) => (
            <label key={target}>
              <input
                type="radio"
                name="target"
                disabled={!choice.includes(target)}
                checked={targetIn(content.data) === target}
                onChange={() => setChosen(target)}
              />{' '}
              {highliteHotkey(label, key)}
            </label>
          ))}
          <TextInput
            label="Meno dočasného pacienta"
            disabled={targetIn(content.data) !== 'dummy'}
            value={surname}
            onChange={({ currentTarget }) => setSurname(currentTarget.value)}
          />
        </fieldset>
      )}
    </Dialog>
  );
}
