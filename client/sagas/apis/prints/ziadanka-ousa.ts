import { labRequest, timeOfSample } from './lab-request.ts';

export default labRequest('ziadanka-ousa', 'Žiadanka - OÚSA', [timeOfSample]);
