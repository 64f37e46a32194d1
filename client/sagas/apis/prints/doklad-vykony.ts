import { performancesDocument } from './performances-document.ts';

export default performancesDocument('doklad-vykony', 'Doklad o výkonoch', { docType: 'Doklad o výkonoch' });
