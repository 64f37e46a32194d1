import type { OnlineFormFill } from 'shared/sites';
import type { Host } from '#host';
import type { SiteTools } from '#site-page';
import { openSite, showOpenSite, siteAddress } from '#site-window';

type Person = Readonly<Record<string, string | undefined>>;
interface Task {
  readonly pacient: Person;
  readonly lekar: Person & { readonly pzs?: { readonly tel?: string } };
}

/** What the form's page has in its window. */
interface FormScope {
  readonly form_data: Record<string, unknown>;
  $apply(change: () => void): void;
}
interface FormPage {
  readonly angular?: {
    element(of: unknown): { ready(begin: () => void): void; scope(): FormScope };
  };
}

/** Runs in the page of the state's form. It is filled in once for each load, and never sent. */
function inForm({ until, loaded }: SiteTools, task: Task | undefined): void {
  if (!task) return;
  const { pacient, lekar } = task;

  /** An address ends with the number of the house. */
  const placeOf = ({ street, streetNo, address }: Person) => {
    if (street || !address) return { street, streetNo };
    const [, name = '', number = ''] = /^(.*?)([\d/\s]*)$/s.exec(address.trim()) ?? [];
    return { street: name.trim(), streetNo: number.trim() };
  };
  const doctor = () => {
    const [first = '', ...others] = (lekar.name ?? '').split(/\s+/).filter((part) => part && !part.endsWith('.'));
    return { first, last: others.join(' '), phone: lekar.tel || lekar.pzs?.tel };
  };
  const fillIn = (form: Record<string, unknown>) => {
    const { street, streetNo } = placeOf(pacient);
    const { first, last, phone } = doctor();
    const set = (values: Readonly<Record<string, unknown>>) => Object.assign(form, values);
    const setKnown = (values: Readonly<Record<string, string | undefined>>) =>
      set(Object.fromEntries(Object.entries(values).filter(([, value]) => value)));
    /** The page checks a field when it is left. */
    const leave = (name: string) => document.querySelector(`[name="${name}"]`)?.dispatchEvent(new Event('blur'));

    set({ first_name: pacient.firstName, last_name: pacient.lastName });
    setKnown({ phone_number: pacient.telephone, email: pacient.email });
    if (pacient.rc) {
      set({ birth_number: pacient.rc.replace('/', '').trim() });
      leave('birthNumber');
    }
    if (pacient.birthDate && !form.day) {
      const born = new Date(pacient.birthDate);
      set({ day: String(born.getDate()), month: String(born.getMonth() + 1), year: String(born.getFullYear()) });
      leave('year');
    }
    set({ municipality: pacient.city, postal_code: pacient.postcode, street, street_number: streetNo });
    if (['24', '25', '27'].includes(pacient.billTo ?? '')) {
      set({ insurance_company: pacient.billTo });
      leave('company');
    }
    set({ same_informations: '0', entered_first_name: first, entered_last_name: last });
    set({ send_data_to_my_gp: '1', gp_name: `${first} ${last}` });
    setKnown({ phone_entered: phone, email_entered: lekar.email, gp_email: lekar.email });
  };

  const begin = async () => {
    await loaded;
    const angular = await until(() => (window as unknown as FormPage).angular);
    angular.element(document).ready(() => {
      const scope = angular.element(document.querySelector('[ng-controller^="formCtrl"], [data-ng-controller^="formCtrl"]')).scope();
      scope.$apply(() => fillIn(scope.form_data));
    });
  };
  void begin();
}

/** The forms that can be filled in, by what the page calls them. */
const FORMS: Readonly<Record<string, string>> = { prefilCovid19: '/covid-19-patient-form_pcr.php' };

/** Fills the patient and his doctor into an online form. The user checks it and sends it. */
export function registerOnlineForm(host: Host): void {
  const open = async ({ siteId, data }: OnlineFormFill) => {
    const path = Object.hasOwn(FORMS, siteId) ? FORMS[siteId] : undefined;
    const start = path && siteAddress(host, 'covid', path);
    const notice = 'Pred novým vypĺňaním online formulára je potrebné zatvoriť už existujúce okno, aby nedošlo k strate dát.';
    if (!start || (await showOpenSite(host, 'onlineForm', notice))) return;
    await openSite(host, { name: 'onlineForm', start, script: inForm, task: data as Task, state: 'maximized' });
  };
  host.shell.handle('ui-online-form-prefill', open, ['main']);
}
