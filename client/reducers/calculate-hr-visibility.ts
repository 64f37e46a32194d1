import { dekurzRenderers } from 'shared/cs/entries';

/** How much of an entry a user sees: everybody who opens the patient sees all of it. */
export default (_currentUser: unknown, _entry: unknown): string => dekurzRenderers.default.v;
