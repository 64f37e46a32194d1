import { labRequest, timeOfSample } from './lab-request.ts';

export default labRequest('ziadanka-kb', 'Žiadanka - Klinická Biochémia', [timeOfSample]);
