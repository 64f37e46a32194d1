// Fills a data folder with a big practice. Run as a program of its own: only its end gives the database free.
import { Accounts } from '../server/accounts.ts';
import { CodeLists } from '../server/code-lists.ts';
import { openDatabase } from '../server/database.ts';
import { prepareAccounts } from '../server/demo/accounts.ts';
import { addCodeLists } from '../server/demo/code-lists/index.ts';
import { addPatients } from '../server/demo/patients.ts';
import { Records } from '../server/records.ts';

const [folder = '', patients, items] = process.argv.slice(2);
const db = openDatabase(folder);
const codeLists = new CodeLists(db);
const addAccounts = await prepareAccounts();
db.transaction(() => {
  addAccounts(new Accounts(db));
  addPatients(new Records(db), Number(patients));
  addCodeLists(codeLists);
  // The same drugs again from ever more makers.
  const drugs = codeLists.all('liek');
  const added = Array.from({ length: Number(items) }, (_, index) => {
    const drug = drugs[index % drugs.length] as (typeof drugs)[number];
    const code = `${drug.displayCode1}${index}`;
    return { ...drug, itemId: code, displayCode1: code, displayName: `${drug.displayName} ${index}` };
  });
  codeLists.put('liek', added);
});
db.close();
