import './prompt-import-export.css';
import { NativeSelect, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useSelector } from 'react-redux';
import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { dispatch } from '#libs/store';
import { type BalanceFiles, sagaExportData, sagaImportData } from '#reducers/app';
import { selAppointmentCals, selAppointmentTypes } from '#reducers/appointments';
import { onlyForAdmin } from '#reducers/current-user';
import { Dialog } from '#resources/components/dialog.tsx';
import { FileChooser } from '#resources/components/file-chooser.tsx';
import { SubmitButtons } from '#resources/components/submit-buttons.tsx';
import { DatePickerField } from '#resources/pickers/date-picker-field.tsx';
import type { DialogProps } from '#services/dialogs';

const PRINT_SETTINGS = { value: 'print-settings', label: 'Nastavenia tlačových výstupov na tomto PC' };
/** Isn't taken over, but shown where it is: the host asks for the file. */
const OVERVIEWS = 'grid-view';
const importKinds = () => [
  { value: 'ical', label: 'Kalendár v iCal formáte' },
  { value: 'xlsx-patients', label: 'Pacienti v XLSX/CSV formáte' },
  ...(onlyForAdmin() ? [{ value: 'xlsx-appointments', label: 'Kalendár v XLSX/CSV formáte' }] : []),
  { value: 'xlsx-hrs', label: 'Zaznamy o pacientovi v XLSX/CSV formáte' },
  { value: 'ezdravie-ockovania', label: 'Očkovania z Moje eZdravie' },
  PRINT_SETTINGS,
  ...(globalThis.host ? [{ value: OVERVIEWS, label: 'Prehľady - Sumárne tabuľkové dáta za ambulanciu' }] : []),
  ...(onlyForAdmin() ? [{ value: 'kap-bilance', label: 'Bilancia kapitácií ZP' }] : []),
];
const exportKinds = [PRINT_SETTINGS, { value: 'ezdravie-ockovania', label: 'Očkovania pre Moje eZdravie' }];

const insurers = [
  ['zp25', 'Všeobecná zdravotná poisťovňa, a. s. (XLSX):'],
  ['zp24', 'DÔVERA zdravotná poisťovňa, a. s. (CSV):'],
  ['zp27', 'Union zdravotná poisťovňa, a.s. (CSV):'],
] as const;
const NO_BALANCES: BalanceFiles = { zp25: null, zp27: null, zp24: null };

const LAST_SITE = 'lastOcSite';

/** Takes data of the practice over from files, and gives them away. */
export function PromptImportExport({ dialog }: DialogProps<undefined, void>) {
  const [isExport, setIsExport] = useState(false);
  const [kinds, setKinds] = useState({ import: '', export: '' });
  const [file, setFile] = useState<File | null>(null);
  const [balances, setBalances] = useState(NO_BALANCES);
  const [nameOrder, setNameOrder] = useState('nameLast');
  const [createPatient, setCreatePatient] = useState(true);
  const [cal, setCal] = useState('');
  const [type, setType] = useState('');
  const [date, setDate] = useState<Date | null | undefined>(() => new Date());
  const [site, setSite] = useState(() => localStorage.getItem(LAST_SITE) ?? '');
  const cals = Object.entries(useSelector(selAppointmentCals)).map(([value, { label }]) => ({ value, label }));
  const allTypes = useSelector(selAppointmentTypes);
  const types = allTypes.flatMap(({ id, label, display = 1 }) => (display < 100 ? [{ value: id, label }] : []));

  const kind = isExport ? kinds.export : kinds.import;
  const isVaccination = kind === 'ezdravie-ockovania';
  const isBalance = !isExport && kind === 'kap-bilance';
  const isOverview = !isExport && kind === OVERVIEWS;
  const hasFile = isOverview || (isBalance ? Object.values(balances).some(Boolean) : Boolean(file));
  const isReady = Boolean(kind) && (isExport ? !isVaccination || Boolean(date && site.trim()) : hasFile);

  const submit = () => {
    if (!isReady) return;
    if (isExport) {
      if (isVaccination) localStorage.setItem(LAST_SITE, site);
      dispatch(sagaExportData({ type: kind, params: isVaccination ? { date, site } : {} }));
    } else {
      const params = kind === 'ical' ? { nameFirst: nameOrder === 'nameFirst', cal, createPatient } : isVaccination ? { cal, type } : {};
      dispatch(sagaImportData({ type: kind, ...(isBalance ? { file: balances } : file && !isOverview && { file }), params }));
    }
    dialog.ok();
  };

  const footer = (
    <SubmitButtons
      dialog={dialog}
      label={isExport ? 'Exportovať' : isOverview ? 'Vybrať súbor' : 'Importovať'}
      isReady={isReady}
      onSubmit={submit}
    />
  );
  const calendars = cals.length > 0 && (
    <NativeSelect label="Kalendár" data={['', ...cals]} value={cal} onChange={({ target }) => setCal(target.value)} />
  );
  return (
    <Dialog
      dialog={dialog}
      className="import-export"
      header="Výmena dát"
      footer={footer}
      onSubmit={(event) => matchesKey(hotkeyMap.dialogSubmit, event) && submit()}
    >
      <div className="form">
        <fieldset>
          <legend>Zvoľte typ výmeny:</legend>
          {[false, true].map((each) => (
            <label key={String(each)}>
              <input type="radio" name="operation" checked={isExport === each} onChange={() => setIsExport(each)} />{' '}
              {each ? 'Export' : 'Import'}
            </label>
          ))}
        </fieldset>
        {isBalance &&
          insurers.map(([name, label]) => (
            <FileChooser
              key={name}
              label={label}
              file={balances[name]}
              onChoose={(chosen) => setBalances((before) => ({ ...before, [name]: chosen }))}
            />
          ))}
        {!isExport && !isBalance && !isOverview && (
          <FileChooser label="zo súboru" hint="Zvoľte alebo potiahnite importovaný súbor" hasFocus file={file} onChoose={setFile} />
        )}
        <NativeSelect
          label="Typ údajov"
          data={[{ value: '', label: 'Vyberte typ údajov' }, ...(isExport ? exportKinds : importKinds())]}
          value={kind}
          onChange={({ target }) => setKinds((before) => ({ ...before, [isExport ? 'export' : 'import']: target.value }))}
        />
        {!isExport && kind === 'ical' && (
          <>
            <NativeSelect
              label="Meno pacienta"
              data={[
                { value: 'nameLast', label: 'Priezvisko Meno' },
                { value: 'nameFirst', label: 'Meno Priezvisko' },
              ]}
              value={nameOrder}
              onChange={({ target }) => setNameOrder(target.value)}
            />
            {calendars}
            <label>
              <input type="checkbox" checked={createPatient} onChange={({ target }) => setCreatePatient(target.checked)} />
              vytvoriť pacienta
            </label>
          </>
        )}
        {!isExport && isVaccination && (
          <>
            {calendars}
            {types.length > 0 && (
              <NativeSelect label="Typ objednania" data={['', ...types]} value={type} onChange={({ target }) => setType(target.value)} />
            )}
          </>
        )}
        {isExport && isVaccination && (
          <>
            <DatePickerField label="Dátum" value={date ?? null} onChange={setDate} />
            <TextInput label="Očkovacie miesto" value={site} onChange={({ target }) => setSite(target.value)} />
          </>
        )}
      </div>
    </Dialog>
  );
}
