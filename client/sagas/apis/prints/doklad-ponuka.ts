import { performancesDocument } from './performances-document.ts';

export default performancesDocument('doklad-ponuka', 'Cenová ponuka výkonov', { docType: 'Cenová ponuka', proforma: true });
