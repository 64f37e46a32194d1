import { barcodeOffsets, horizontalBarcode, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-medirex', 'Žiadanka - Medirex', [...barcodeOffsets, horizontalBarcode]);
