import { hrTypes, reportPriorities } from 'shared/cs/entries';
import type { DekurzJSON } from 'shared/entry-json';
import type { Availability, PrintDescriptor, PrintPayload, PrintSetup } from './descriptor.ts';
import { sectionOrHrPriority } from './helpers.ts';
import { type FormOption, type OptionsDialog, readOptions, setupOf } from './options.ts';

export const NO_ENTRY = 'je nutné otvoriť dekurz';
export const NO_PATIENT = 'je nutné otvoriť pacienta';

/** What a form is made of, as far as forms look into it. */
export interface FormData {
  readonly p?: object | null;
  readonly s?: { readonly data?: DekurzJSON; readonly type?: string; readonly time?: string } | null;
  readonly sc?: unknown;
}

type IsDisabled = NonNullable<PrintDescriptor['isDisabled']>;

/** Offered for an entry that has a section of one of the codes. */
export const needsSection =
  (codes: readonly string[], missing: string): IsDisabled =>
  (printData): string | Availability => {
    const { s, sc } = printData as FormData;
    if (!s?.data) return NO_ENTRY;
    const { data } = s;
    return codes.some((code) => Object.hasOwn(data, code)) ? { priority: sectionOrHrPriority(codes, sc) } : missing;
  };

/** Offered for any entry, but not before others for a document of the practice's accounts. */
export const needsEntry: IsDisabled = (printData) => {
  const { s } = printData as FormData;
  if (!s) return NO_ENTRY;
  return { priority: s.type === hrTypes.accountingDocument ? reportPriorities.global : reportPriorities.hr };
};

interface FormDefinition extends Omit<PrintDescriptor, 'setup' | 'payloadSlim' | 'executeReport'> {
  readonly id: string;
  readonly options?: readonly FormOption[];
  readonly dialog?: OptionsDialog;
  /** What the page needs beside the options. */
  readonly collect?: (data: FormData, setup: PrintSetup) => Promise<Readonly<Record<string, unknown>>>;
  readonly payload?: PrintPayload;
}

/** A form whose page is named like it, and gets what was set for it. */
export function form({ options = [], dialog, collect, payload, ...descriptor }: FormDefinition): PrintDescriptor {
  const hasData = options.length > 0 || collect;
  const mergeDataOnExecFn: PrintPayload['mergeDataOnExecFn'] = async (_item, data, setup) => ({
    ...readOptions(options, setup, dialog?.section?.[0]),
    ...(await collect?.(data, setup)),
  });
  return {
    enableProfile: true,
    ...descriptor,
    ...(options.length > 0 && { setup: setupOf(options, dialog) }),
    payloadSlim: { src: descriptor.id, ...payload, ...(hasData && { mergeDataOnExecFn }) },
  };
}
