import { Button, TextInput } from '@mantine/core';
import { type KeyboardEvent, type RefObject, useState } from 'react';
import { useSelector } from 'react-redux';
import { matchesKey } from 'shared/keys';
import type { PrinterProfile } from 'shared/print';
import { type ProfileChange, printerProfilesDocument } from '#configs/config-fragments';
import hotkeyMap from '#configs/hotkeyMap';
import { dispatch } from '#libs/store';
import { sagaCuUpdate, selCurrentIdentityCode, selPrinterProfiles } from '#reducers/current-user';
import { actionDropdown } from '#resources/components/action-dropdown';
import { Icon } from '#resources/components/icon.tsx';
import type { PrinterRequest } from '#services/sections-editor';

/** What was typed, as prints take it. "2+" puts two copies on one sheet. */
export function printerRecord({ profileId, printerId, x, y, copies, eco, fontSize }: PrinterProfile) {
  const text = String(copies || '');
  const others = { ...(eco !== undefined && { eco }), ...(fontSize !== undefined && { fontSize }) };
  const printer = { profileId: profileId ?? '', printerId: printerId ?? '' };
  return { ...printer, x: Number(x) || 0, y: Number(y) || 0, copies: text, compact: text.includes('+'), ...others };
}

type Profiles = Readonly<Record<string, Readonly<Record<string, PrinterProfile>> | undefined>>;

/** The stored profile of this name in place of what the bar shows. */
function apply(profiles: Profiles | undefined, printId: string, name: string, shown: PrinterProfile): PrinterProfile {
  const stored = profiles?.[printId]?.[name];
  if (!stored) return shown;
  const { printerId, x, y, copies, compact, eco, fontSize } = stored;
  return JSON.parse(JSON.stringify({ profileId: name, printerId, x, y, copies, compact, eco, fontSize }));
}

const fields = [
  { name: 'copies', label: 'počet kópií', help: 'počet kópií' },
  { name: 'x', label: 'mm doprava', help: 'posun papiera smerom doprava v milimetroch', type: 'number' },
  { name: 'y', label: 'mm dole', help: 'posun papiera smerom dole v milimetroch', type: 'number' },
  { name: 'eco', label: 'eko tlač', help: 'ekologicky šetrná tlač', type: 'checkbox' },
  {
    name: 'printerId',
    label: 'pomenovanie tlačiarne v operačnom systéme',
    help: 'na túto tlačiareň sa bude tlačiť, ak je prázdne tak na predvolenú',
  },
  { name: 'fontSize', label: 'písmo', help: 'veľkosť písma', type: 'number' },
  { name: 'profileId', label: 'profil', help: 'profil' },
] as const;

interface Props {
  readonly request: PrinterRequest;
  /** Holds what the bar shows, for who reads it at the end. */
  readonly printer: RefObject<PrinterProfile | undefined>;
}

/** Printer, copies and margins of one print, kept under names if the user likes. */
export function PrinterProfileBar({ request: { printId, data }, printer }: Props) {
  const profiles = useSelector(selPrinterProfiles) as Profiles | undefined;
  const identity = useSelector(selCurrentIdentityCode) ?? '';
  const [shown, setShown] = useState(() => {
    printer.current = apply(profiles, printId, data.profileId ?? '', data);
    return printer.current;
  });
  const change = (next: PrinterProfile) => {
    printer.current = next;
    setShown(next);
  };
  const store = (profile: Omit<ProfileChange, 'printId'>) =>
    dispatch(sagaCuUpdate({ data: printerProfilesDocument(identity, [{ ...profile, printId }]) }));

  const save = () => {
    const { compact: _compact, eco: _eco, fontSize: _fontSize, ...profile } = printerRecord(shown);
    store({ ...profile, _delete: 0 });
  };
  const remove = (profileId: string) => {
    store({ profileId, _delete: 1 });
    if (printer.current?.profileId === profileId) change({ ...printer.current, profileId: '', printerId: '' });
  };
  const listProfiles = (event: KeyboardEvent<HTMLInputElement>) => {
    if (!profiles || !matchesKey(hotkeyMap.sectionDropdown, event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    const rows = Object.keys(profiles[printId] ?? {}).map((name) => ({
      label: name,
      removable: true,
      callback: () => change(apply(profiles, printId, name, shown)),
      onDelete: () => remove(name),
    }));
    if (rows.length > 0) actionDropdown.open(event.currentTarget, rows);
  };

  return (
    <fieldset className="printer-profile">
      {fields.map(({ name, label, help, ...kind }) =>
        'type' in kind && kind.type === 'checkbox' ? (
          <label key={name} title={help}>
            <input type="checkbox" checked={Boolean(shown[name])} onChange={({ target }) => change({ ...shown, [name]: target.checked })} />
            {label}
          </label>
        ) : (
          <TextInput
            key={name}
            {...kind}
            label={label}
            title={help}
            value={String(shown[name] ?? '')}
            onChange={({ target }) => change({ ...shown, [name]: target.value })}
            {...(name === 'profileId' && { onKeyDown: listProfiles })}
          />
        ),
      )}
      {shown.profileId && (
        <Button variant="default" title="uložiť" aria-label="uložiť" onClick={save}>
          <Icon name="save" />
        </Button>
      )}
    </fieldset>
  );
}
