import { staticData } from '#configs/static-data';
import rootReducer, { type StoreState } from '#reducers/index';

/** The state with which the page begins: what each slice begins with, and the fixed lists. */
const initState = rootReducer({ data: staticData } as StoreState, { type: '@@INIT', payload: undefined });

export default { initState };
