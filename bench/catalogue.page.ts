import { getVeskSections } from 'zavuvavez/vesk-setup';
import { undisturbed } from './timing.ts';

export interface Times {
  readonly build: number;
  readonly copy: number;
}

export function measure(): Times {
  const kept = getVeskSections();
  return {
    build: undisturbed(() => getVeskSections(undefined, true)),
    copy: undisturbed(() => kept.map((type) => ({ ...type, fields: type.fields.map((field) => ({ ...field })) }))),
  };
}
