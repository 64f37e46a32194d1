import type { Appointment } from 'shared/md';
import { globalState } from '#libs/store';
import { calendarSettings } from '#resources/calendar/settings';
import { fetchPatientInfo } from '#sagas/apis/md-patient';

const DISTANCE = 6;
/** The box stands at the right of its icon where it has so much room. */
const ROOM = 400;

function line(text: string, className = ''): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  element.textContent = text;
  return element;
}

/**
 * Tells of an appointment and its patient while the pointer is over the icon at its time. Who wants that with a click only gets a hint.
 * Answers the function that ends it.
 */
export function followAppointmentInfo(area: HTMLElement, find: (id: string) => Appointment | undefined): () => void {
  const { detailsOnClick } = calendarSettings(globalState());
  /** What the server tells of patients, as HTML; nothing while it is asked. Each is asked for once. */
  const known = new Map<string, string | undefined>();
  let box: HTMLElement | undefined;
  let owner: HTMLElement | null = null;
  const hide = () => {
    box?.remove();
    box = undefined;
    owner = null;
  };

  const draw = (icon: HTMLElement, isFull: boolean) => {
    const appointment = find(icon.dataset.appointment ?? '');
    box?.remove();
    if (!appointment) return;
    const { patient } = icon.dataset;
    const ofPatient = isFull && patient ? known.get(patient) : undefined;
    const event = document.createElement('div');
    event.className = 'event-info';
    for (const text of [appointment.title, appointment.description]) if (text) event.append(line(text));
    const content: HTMLElement[] = [
      ...(patient && !ofPatient ? [line('Viac klikom na ikonu', 'help-info')] : []),
      ...(event.childElementCount > 0 ? [event] : []),
    ];
    if (ofPatient) {
      const info = document.createElement('div');
      info.innerHTML = ofPatient; // cleaned when it came
      content.push(info);
    }
    if (content.length === 0) return;
    box = document.createElement('div');
    box.className = 'page-tooltip patient-info-tooltip';
    box.role = 'tooltip';
    box.append(...content);
    document.body.append(box);
    const at = icon.getBoundingClientRect();
    const left = innerWidth - at.right > ROOM ? at.right + DISTANCE : at.left - DISTANCE - box.offsetWidth;
    box.style.left = `${Math.max(DISTANCE, left)}px`;
    box.style.top = `${Math.max(DISTANCE, Math.min(at.top, innerHeight - box.offsetHeight - DISTANCE))}px`;
  };

  const show = async (icon: HTMLElement, isFull: boolean) => {
    const { patient } = icon.dataset;
    owner = icon;
    draw(icon, isFull);
    if (!isFull || !patient || known.has(patient)) return;
    known.set(patient, undefined);
    const [{ cleanHtml }, info] = await Promise.all([
      import('zavuvavez/clean-html'),
      fetchPatientInfo(patient, undefined, 'calendar', 'html'),
    ]);
    known.set(patient, cleanHtml(info ?? ''));
    if (owner === icon && icon.isConnected) draw(icon, true);
  };

  const iconAt = ({ target }: Event) => (target as Element).closest<HTMLElement>('.patient-info');
  const onPointer = (event: PointerEvent) => {
    const icon = iconAt(event);
    if (icon === owner) return;
    hide();
    if (icon && event.buttons === 0) void show(icon, !detailsOnClick); // else an appointment is being dragged
  };
  const onClick = (event: Event) => {
    const icon = iconAt(event);
    if (!icon) return;
    event.stopPropagation();
    void show(icon, true);
  };
  const endings = ['pointerleave', 'pointerdown', 'wheel'] as const;
  area.addEventListener('pointerover', onPointer);
  area.addEventListener('click', onClick, { capture: true });
  for (const ending of endings) area.addEventListener(ending, hide, { passive: true });
  return () => {
    hide();
    area.removeEventListener('pointerover', onPointer);
    area.removeEventListener('click', onClick, { capture: true });
    for (const ending of endings) area.removeEventListener(ending, hide);
  };
}
