import { barcodeOffsets, horizontalBarcode, labRequest } from './lab-request.ts';

export default labRequest('ziadanka-lab-nspbardejov', 'Žiadanka - Laboratórium NsP sv. Jakuba Bardejov', [
  ...barcodeOffsets,
  horizontalBarcode,
]);
