import { barcodeOffsets, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-medirex-horizontal-bezfooter', 'Žiadanka - Medirex (bez kódov v pätičke)', barcodeOffsets);
