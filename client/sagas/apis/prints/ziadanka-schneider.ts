import { barcodeOffsets, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-lab-schneider', 'Žiadanka - Schneider', barcodeOffsets);
