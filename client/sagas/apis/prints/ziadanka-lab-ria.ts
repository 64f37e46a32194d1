import { barcodeOffsets, horizontalBarcode, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-lab-ria', 'Žiadanka - Laboratórium RIA', [...barcodeOffsets, horizontalBarcode]);
