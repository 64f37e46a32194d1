import type { ClassOptions, ShownFields } from 'shared/search-result';

/** What the server wants shown of its classes of results. */
let classOptions: Readonly<Record<string, ClassOptions>> = {};

/** Every answer to the start brings them anew. */
export function initClassOptions(options: Readonly<Record<string, ClassOptions>> | undefined): void {
  classOptions = options ?? {};
}

const everything: ShownFields = { all: true, fields: {}, positions: true };

export const getConfForClass = (classId: string): ClassOptions | undefined =>
  Object.hasOwn(classOptions, classId) ? classOptions[classId] : undefined;

/** The fields to show of a class; nothing when it has none of the kind. */
export function fieldsOfClass(classId: string, kind: 'props' | 'detail'): ShownFields | undefined {
  const options = getConfForClass(classId)?.[kind];
  return options === true ? everything : options;
}

/** Until the server has told its classes, none has a detail. */
export const canHaveDetail = (classId: string): boolean => fieldsOfClass(classId, 'detail') !== undefined;
