import type { HrDocument } from 'shared/records';

/** Invoices that were written and that the server doesn't have yet. */
export const unsavedInvoices = new Set<HrDocument>();
