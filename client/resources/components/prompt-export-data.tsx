import { Button, Textarea } from '@mantine/core';
import { useEffect, useState } from 'react';
import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { copyToClipboard } from '#libs/page-helpers';
import { qvSaveToDisk } from '#libs/window-functions';
import { Dialog } from '#resources/components/dialog.tsx';
import { type ExchangeBundle, packExchangeBundle } from '#sagas/apis/md-patient';
import type { DialogProps } from '#services/dialogs';

export interface ExportModel {
  readonly title: string;
  readonly contentType: ExchangeBundle['type'];
  readonly exportedJSON: unknown;
  /** The patient's name, whoever is open by now. */
  readonly whose?: string;
  /** What the file is called after, else the patient's surname. */
  readonly fn?: string;
  readonly msg?: string;
  /** Protects the bundle, when it is given twice. */
  readonly password1?: string;
  readonly password2?: string;
}

const BETWEEN_WORDS = /[^\p{L}\p{N}]+|(?<=\p{Ll})(?=\p{Lu})|(?<=\p{L})(?=\p{N})|(?<=\p{N})(?=\p{L})/u;
const kebab = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').split(BETWEEN_WORDS).filter(Boolean).join('-').toLowerCase();

function fileNameOf({ contentType, fn, exportedJSON }: ExportModel): string {
  const { lastName } = exportedJSON as { readonly lastName?: string | null };
  return `${contentType}-${kebab(fn || lastName || '') || 'export'}.mdd`;
}

const LAST_LETTER = 250;

/** Hands records over as a text, which another installation takes: in a file, or on the clipboard. */
export function PromptExportData({ model, dialog }: DialogProps<ExportModel, void>) {
  const { title, contentType, exportedJSON, whose, password1, password2 } = model;
  const [msg, setMsg] = useState(model.msg);
  const [bundle, setBundle] = useState('');
  const isMistyped = Boolean(password1) && password1 !== password2;
  useEffect(() => {
    if (isMistyped) return;
    let isLate = false;
    const pack = async () => {
      const packed = await packExchangeBundle(contentType, msg ?? '', exportedJSON, password1);
      if (!isLate) setBundle(packed);
    };
    const timer = setTimeout(() => void pack(), msg === model.msg ? 0 : LAST_LETTER);
    return () => {
      isLate = true;
      clearTimeout(timer);
    };
  }, [contentType, exportedJSON, isMistyped, model.msg, msg, password1]);

  // Who has just typed the last letter needn't wait for the bundle to press a button.
  const [target, setTarget] = useState<'file' | 'clipboard'>();
  useEffect(() => {
    if (!bundle || !target) return;
    if (target === 'file') qvSaveToDisk([{ fn: fileNameOf(model), content: bundle }], 'Export bol úspešne dokončený.');
    else copyToClipboard(bundle);
    dialog.ok();
  }, [bundle, target, model, dialog]);
  const footer = (
    <>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button title="Ctrl+Enter" disabled={isMistyped} onClick={() => setTarget('file')}>
        Do súboru
      </Button>
      <Button disabled={isMistyped} onClick={() => setTarget('clipboard')}>
        Do pamäťovej schránky
      </Button>
    </>
  );
  return (
    <Dialog
      dialog={dialog}
      header={title}
      footer={footer}
      onSubmit={(event) => !isMistyped && matchesKey(hotkeyMap.dialogSubmit, event) && setTarget('file')}
    >
      <p>
        Dáta typu <code>{contentType}</code> sú pripravené.
      </p>
      {whose && (
        <p>
          <b>{whose}</b>
        </p>
      )}
      {isMistyped && <p role="alert">Zopakujte rovnaké heslo.</p>}
      <Textarea
        label="Sprievodná správa"
        rows={4}
        data-focus
        value={msg ?? ''}
        onChange={({ currentTarget }) => {
          setBundle('');
          setMsg(currentTarget.value);
        }}
      />
    </Dialog>
  );
}
