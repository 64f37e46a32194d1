import { barcodeOffsets, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-medirex-horizontal', 'Žiadanka - Medirex (kódy horizontálne)', barcodeOffsets);
