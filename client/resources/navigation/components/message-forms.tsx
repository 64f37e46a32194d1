/*
 * Shows small forms for messages that need more than a press, and sends what was typed to the
 * server. SmsCode, ContactDetails and ElabRegister describe fields and buttons; MessageForm draws
 * them, gathers the input in one ref and, on a press, runs the button's check and then its own run
 * or else the sending. For sending, toEntry wraps the input, which joins the message's payload as
 * _input. ContactDetails can also write into the open patient's record, where updatePatient waits
 * for whenSaved.
 */
import { Button, TextInput } from '@mantine/core';
import { type ReactNode, useRef, useState } from 'react';
import { buildFullNameFromPatientDoc } from 'shared/cleverData';
import { doctorFor } from 'shared/cleverUtils';
import type { DekurzJSON } from 'shared/entry-json';
import { escapeHtml } from 'shared/escape-html';
import type { IdentityInfo, MessageAction } from 'shared/md';
import { openPrompt } from '#libs/dialogs';
import { buildRefKey } from '#libs/ref-helpers';
import { sendToServer } from '#libs/send-to-server';
import { dispatch, globalState, globalStore } from '#libs/store';
import { selCurrentUserIdentity } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { selCurrentPatientId, selPatient } from '#reducers/patient';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

/** What is typed; a box that is ticked is true. */
type Values = Record<string, string | boolean>;

/** What is typed, as the server reads it: an entry of one section with these fields. */
const toEntry = (code: string, values: Values): DekurzJSON => ({
  [code]: [
    {
      id: 1,
      order: 0,
      props: { type: code },
      value: Object.fromEntries(
        Object.entries(values).map(([field, value]) => [
          field,
          typeof value === 'boolean' ? { value: '', props: { propValue: value } } : { value: escapeHtml(value), props: {} },
        ]),
      ),
    },
  ],
});

interface FormField {
  /** Without one the form's heading says what to fill in. */
  readonly label?: string;
  /** What stands there at first. */
  readonly value?: string | boolean | undefined;
  /**
   * Shown and still sent: the values start out with what this field holds.
   */
  readonly readOnly?: boolean;
}

interface FormDialog extends DialogProps<MessageAction, never> {
  readonly header: string;
  readonly help?: ReactNode;
  /** Section of the entry, and its fields by their names. */
  readonly code: string;
  /**
   * A name here is also the one under which the server gets the value. A boolean at first makes
   * the field a checkbox, anything else a text box.
   */
  readonly fields: Readonly<Record<string, FormField>>;
  /**
   * Needs at least one, since Enter takes the last, which is also the filled one.
   */
  readonly buttons: readonly FormButton[];
}

/** Enter runs the last one. */
interface FormButton {
  readonly title: string;
  /** Stands apart from the others, for what nobody should press by habit. */
  readonly apart?: boolean;
  /** Sends the form under this name to the server, which closes it; or does something else with it. */
  readonly send?: string;
  readonly check?: (values: Values) => readonly string[];
  /**
   * Goes before send and leaves the form open unless it closes it itself. A button with neither
   * just closes the form.
   */
  readonly run?: (values: Values) => void;
}

/** Asks for what a request to the server needs. It stays open until that has gone out. */
function MessageForm({ model, dialog, header, help, code, fields, buttons }: FormDialog) {
  // A ref, because the inputs keep their own text and typing needs no render. It holds every field
  // from the start, so one that nobody touched is sent too, with its first value or an empty text.
  const values = useRef<Values>(Object.fromEntries(Object.entries(fields).map(([name, { value = '' }]) => [name, value])));
  const press = ({ send, check, run }: FormButton) => {
    const typed = values.current;
    const errors = check?.(typed) ?? [];
    // The form stays open behind the messages with what was typed. It also stays when sendToServer
    // returns something falsy.
    if (errors.length > 0) void openPrompt({ body: errors.map((error) => <p key={error}>{error}</p>), hasCancel: false });
    else if (run) run(typed);
    else if (!send || sendToServer(send, { ...model.payload, _input: toEntry(code, typed) })) dialog.ok();
  };
  const submit = () => press(buttons.at(-1) as FormButton);
  const footer = buttons.map((button, index) => (
    <Button
      key={button.title}
      variant={index === buttons.length - 1 ? 'filled' : 'default'}
      className={button.apart ? 'apart' : ''}
      onClick={() => press(button)}
    >
      {button.title}
    </Button>
  ));
  return (
    <Dialog dialog={dialog} header={header} footer={footer} onSubmit={submit}>
      {help}
      <div className="form">
        {Object.entries(fields).map(([name, { label, value = '', readOnly }]) =>
          typeof value === 'boolean' ? (
            <label key={name}>
              <input
                type="checkbox"
                defaultChecked={value}
                onChange={({ currentTarget }) => {
                  // Has to stay a boolean: toEntry puts true into propValue and leaves the value
                  // empty, while a text is escaped into value.
                  values.current[name] = currentTarget.checked;
                }}
              />
              {label}
            </label>
          ) : (
            <TextInput
              key={name}
              {...(label ? { label } : { 'aria-label': header })}
              defaultValue={value}
              readOnly={readOnly}
              data-focus={!readOnly || undefined}
              onChange={({ currentTarget }) => {
                // Spaces alone count as nothing typed, as the checks ask whether the text is
                // empty.
                values.current[name] = currentTarget.value.trim();
              }}
            />
          ),
        )}
      </div>
    </Dialog>
  );
}

/**
 * The request's name comes from the message's own code. The field has no label, so the heading
 * names it for screen readers.
 */
export const SmsCode = (props: DialogProps<MessageAction, never>) => (
  <MessageForm
    {...props}
    header="Zadajte SMS kod pre ziskanie"
    code="s_smscode"
    fields={{ smscode: {} }}
    buttons={[
      { title: 'Zrušiť', run: () => props.dialog.cancel() },
      { title: 'Potvrdiť', send: props.model.code },
    ]}
  />
);

/**
 * An empty field passes. A number needs 09 and eight digits, or 4219 and eight: 0900000000 and
 * 421900000000 pass, while a plus sign or a space inside is refused.
 */
const checkContact = ({ mobile, email }: Values): readonly string[] => [
  ...(mobile && !/^(09|4219)[0-9]{8}$/.test(String(mobile)) ? ['Mobilné číslo nie je v správnom formáte'] : []),
  ...(email && !/\w+([-+.]\w+)*@\w+([-.]\w+)*\.\w+([-.]\w+)*/.test(String(email)) ? ['Email nie je v správnom formáte'] : []),
];

const checkUpdate = (values: Values): readonly string[] =>
  values.mobile || values.email ? checkContact(values) : ['Zadajte mobilné číslo alebo email'];

/** Ends when the server has the record's changes, with true, or when they could not be saved. */
const whenSaved = (key: string): Promise<boolean> =>
  new Promise((resolve) => {
    // A message left from an earlier failure must not count, so it is compared by identity:
    // another object under the key means that this saving failed.
    const earlier = globalState().messages.items[key];
    const look = () => {
      const { reduxStoreChanges, messages } = globalState();
      const isPending = Object.hasOwn(reduxStoreChanges, key);
      // Goes on waiting while the change is pending and no new message came. Once the key is gone
      // from reduxStoreChanges the answer is true; with a new message and the change still pending
      // it is false.
      if (isPending && messages.items[key] === earlier) return;
      end();
      resolve(!isPending);
    };
    // Set before the first look, which calls end when nothing is pending. That look is needed,
    // because the store tells of later changes alone.
    const end = globalStore().subscribe(look);
    look();
  });

/** Writes what the patient corrected into his record, as if it were typed there. When he isn't open any more, nobody gets it. */
async function updatePatient(patientId: string | null, { mobile, email }: Values): Promise<void> {
  const { patientDataModel } = await import('#resources/models/live');
  const key = buildRefKey('patient', patientId);
  // Compared after the import, as another patient may have been opened while the form stood there,
  // and the edits go to whoever is open.
  if (patientDataModel.refKey !== key) {
    dispatch(redAddUiMessage({ text: 'Karta pacienta nie je otvorená.', severity: 5, autoremove: 5000 }));
    return;
  }
  if (mobile) patientDataModel.edit('telephone', String(mobile));
  if (email) patientDataModel.edit('email', String(email));
  if (!(await whenSaved(key))) return; // the failure is shown by now
  const text = 'Kontaktné údaje boli úspešne aktualizované';
  dispatch(redAddUiMessage({ text, severity: 1, when: new Date(), autoremove: 5000 }));
}

const contactHelp = (
  <p>
    <b>Úkonom potvrdenia platby potvrdzujete PREVZIATIE sumy od pacienta</b>
    <br />
    Pacient si musí skontrolovať kontaktné údaje na vytlačenom dokumente a pokiaľ zistí rozdiely, tak ich odošlite prostredníctvom tohto
    formulára.
  </p>
);

/** Before a payment is confirmed, the contact details of its patient are checked: whom the message names, else who is open then. */
export function ContactDetails(props: DialogProps<MessageAction, never>) {
  // Fixed when the form opens. If the message names nobody and this were read again later, a
  // patient opened meanwhile would pass the comparison in updatePatient and get the other one's
  // details.
  const [patientId] = useState(() => props.model.patient ?? selCurrentPatientId(globalState()));
  const patient = selPatient(globalState(), patientId);
  return (
    <MessageForm
      {...props}
      header={['Kontaktné údaje', patient && buildFullNameFromPatientDoc(patient)].filter(Boolean).join(': ')}
      help={contactHelp}
      code="contact_details"
      fields={{ mobile: { label: 'mobilné číslo' }, email: { label: 'email' } }}
      buttons={[
        { title: 'Stornovať', apart: true, send: 'UI_PAYMENT_CANCEL' },
        { title: 'Aktualizovať v karte pacienta', check: checkUpdate, run: (values) => void updatePatient(patientId, values) },
        { title: 'Uhradiť', send: 'UI_PAYMENT_REGISTER' },
        { title: 'Aktualizovať a uhradiť', send: 'UI_PAYMENT_REGISTER_CONTACT_ACTUALIZATION', check: checkContact },
      ]}
    />
  );
}

/**
 * Gathers all that is wrong at once: an empty form gives three messages. The formats are checked
 * on filled fields, so a field gives one message at most.
 */
const checkRegistration = ({ mobile, email, terms }: Values): readonly string[] => [
  ...(mobile ? [] : ['Zadajte mobilné číslo']),
  ...(mobile && !/^\+?[\d ]+$/.test(String(mobile)) ? ['Zadajte mobilné číslo v správnom formáte.'] : []),
  ...(email ? [] : ['Zadajte email']),
  ...(email && !/^[A-Z0-9._%+-]+@[A-Z0-9.-]+$/i.test(String(email)) ? ['Zadajte email v správnom formáte.'] : []),
  ...(terms ? [] : ['Musíte súhlasiť s podmienkami používania']),
];

const registrationHelp = (
  <p>
    1. skontrolujte (doplňte) svoj e-mail a telefónne číslo
    <br />
    2. v zozname správ máte možnosť si prečítať podmienky používania služby
    <br />
    3. zvoľte Potvrdiť (<kbd>Ctrl</kbd> <kbd>Enter</kbd>) alebo Zrušiť (<kbd>Esc</kbd>)
  </p>
);

/** The doctor asks a laboratory for a login to its electronic orders. */
export function ElabRegister(props: DialogProps<MessageAction, never>) {
  // Without an identity all these details are undefined, and the form opens with empty text
  // fields.
  const info = selCurrentUserIdentity(globalState())?.info;
  const doctor = info && doctorFor(info);
  const {
    ico,
    code,
    name,
    street,
    zip,
    city,
    reg_address: registered,
    email = '',
    tel = '',
  } = info?.pzs ?? ({} as Partial<IdentityInfo['pzs']>);
  const { labName = '', ICOSVLZ = '' } = (props.model.payload?.data ?? {}) as { readonly labName?: string; readonly ICOSVLZ?: string };
  // The default turns a missing detail into an empty text. The address is the registered one or,
  // without it, the parts that are there: a street and a city alone are joined with one comma.
  const given = (label: string, value = ''): FormField => ({ label, value, readOnly: true });
  return (
    <MessageForm
      {...props}
      header={`Získanie prihlasovacích údajov do IS SVLZ: ${labName} (${ICOSVLZ})`}
      help={registrationHelp}
      code="s_elab"
      fields={{
        ico: given('IČO:', ico),
        address: given('Adresa:', registered || [name, street, zip, city].filter(Boolean).join(', ')),
        pzs: given('PZS:', code),
        lekar: given('Lekár:', doctor && `${doctor.code} - ${doctor.name}`),
        email: { label: 'E-mail:', value: email },
        mobile: { label: 'Mobilné číslo:', value: tel },
        terms: { label: 'Súhlasim s podmienkami používania (podmienky môžete otvoriť dvojklikom na pravej lište)', value: false },
      }}
      buttons={[
        { title: 'Zrušiť', run: () => props.dialog.cancel() },
        { title: 'Potvrdiť', send: 'UI_ELAB_SERVICE_REGISTER', check: checkRegistration },
      ]}
    />
  );
}
