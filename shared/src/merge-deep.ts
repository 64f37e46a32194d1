import { isRecord } from './is-record.ts';

/** Keys that reach behind a record and change every object of the program. */
export const isUnsafeKey = (key: string): boolean => key === '__proto__' || key === 'constructor' || key === 'prototype';

const copyDeep = (value: unknown): unknown =>
  isRecord(value) || Array.isArray(value) ? mergeInto(Array.isArray(value) ? [] : {}, value) : value;

function mergeInto(target: object, source: object): object {
  const own = target as Record<string, unknown>;
  for (const [key, value] of Object.entries(source)) {
    if (value === undefined || isUnsafeKey(key)) continue;
    const present = Object.hasOwn(own, key) ? own[key] : undefined;
    const bothMerge = (isRecord(value) && isRecord(present)) || (Array.isArray(value) && Array.isArray(present));
    own[key] = bothMerge ? mergeInto(present as object, value as object) : copyDeep(value);
  }
  return target;
}

/**
 * Merges the sources into the target, which is changed and returned: records key by key, lists place by place. Later
 * sources win; what they leave absent stays. Dates and objects of classes are taken over as they are.
 */
export function mergeDeep<T extends object>(target: T, ...sources: readonly (object | null | undefined)[]): T & Record<string, unknown> {
  for (const source of sources) if (source) mergeInto(target, source);
  return target as T & Record<string, unknown>;
}
