import { form } from './form.ts';
import { needsLabRequest } from './lab-request.ts';

/** One page draws the four forms of this laboratory. */
const request = (type: string, title: string) =>
  form({ id: `ziadanka-analytx-${type}`, title, isDisabled: needsLabRequest(), payload: { src: 'ziadanka-analytx', type } });

export const biochemia = request('biochemia', 'Žiadanka - AnalytX - biochémia');
export const hematologia = request('hematologia', 'Žiadanka - AnalytX - hematológia');
export const mikrobiologia = request('mikrobiologia', 'Žiadanka - AnalytX - mikrobiológia');
export const moc = request('moc', 'Žiadanka - AnalytX - moč');
