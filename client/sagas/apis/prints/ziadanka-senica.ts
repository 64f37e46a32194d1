import { labRequest, timeOfSample } from './lab-request.ts';

export default labRequest('ziadanka-senica', 'Žiadanka - Senica', [timeOfSample], 'dekurz neobsahuje žiadnu lab sekciu');
