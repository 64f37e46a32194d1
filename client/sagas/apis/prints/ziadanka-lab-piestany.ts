import { labRequest, timeOfSample } from './lab-request.ts';

export default labRequest('ziadanka-lab-piestany', 'Žiadanka - Laboratórium Piešťany', [timeOfSample]);
