import { onlyForAdmin } from '#reducers/current-user';
import { mdRebuildViews } from '#sagas/apis/md-admin';
import { offered, toServer } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';

const rebuildViews: PrintDescriptor = {
  id: 'rep1-views',
  title: 'Oprava databázy - zostav znova indexy',
  isDisabled: (_data, { cStore }) => !onlyForAdmin(cStore) || offered(),
  executeReport: toServer(() => mdRebuildViews(), 'Indexy databázy sú zostavené znova.'),
};

export default rebuildViews;
