import { Button, TextInput } from '@mantine/core';
import { useState } from 'react';
import { BarcodeScanner } from '#resources/components/barcode-scanner.tsx';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

const AUTO_CLOSE = 'autoCloseBarcodeScanner';

/** Reads a code with the camera. It may be corrected, or typed when no camera reads it. */
export function BarcodeScannerDialog({ dialog }: DialogProps<undefined, { readonly code?: string }>) {
  const [code, setCode] = useState('');
  const [closesItself, setClosesItself] = useState(() => localStorage.getItem(AUTO_CLOSE) === '1');
  const confirm = () => dialog.ok(code ? { code } : {});
  const footer = (
    <>
      <label className="apart">
        <input
          type="checkbox"
          checked={closesItself}
          onChange={({ currentTarget: { checked } }) => {
            localStorage.setItem(AUTO_CLOSE, checked ? '1' : '0');
            setClosesItself(checked);
          }}
        />
        Zatvor po nascanovani
      </label>
      <Button variant="default" onClick={() => dialog.cancel()}>
        Zrušiť
      </Button>
      <Button onClick={confirm}>Potvrdiť</Button>
    </>
  );
  return (
    <Dialog dialog={dialog} header="Čítačka čiarového kódu" className="barcode-dialog" footer={footer} onSubmit={confirm}>
      <BarcodeScanner onCode={(read) => (closesItself ? dialog.ok({ code: read }) : setCode(read))} />
      <TextInput
        label="Výsledok skenovania"
        data-focus
        autoComplete="off"
        spellCheck={false}
        value={code}
        onChange={({ currentTarget }) => setCode(currentTarget.value)}
      />
    </Dialog>
  );
}
