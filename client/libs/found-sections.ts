import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { HrHelper } from 'shared/hr-helper';
import { propsOf, type SearchItem } from 'shared/search-result';
import { findLvsForBlv } from '#libs/session-editor-helpers';

const PRESCRIPTIONS = ['r', 'r-ml', 'r-p', 'pp'];
const diagnosisOf = ({ value }: DekurzSectionRecord) => value.id?.props.id;

/** The sections of the chosen results. A prescription brings its diagnosis along, once for all prescriptions of the same. */
export function sectionsOfResults(items: readonly SearchItem[]): readonly DekurzSectionRecord[] {
  const chosen = items.flatMap((item) => {
    const { section, storeKey } = propsOf(item) as { readonly section?: DekurzSectionRecord; readonly storeKey?: string };
    const data = (item.getDekurz as (() => DekurzJSON | undefined) | undefined)?.();
    return section ? [{ section, data, storeKey: storeKey ?? '' }] : [];
  });
  const isSingleBlock = chosen.filter(({ section }) => section.props.type === 'b-lv').length === 1;
  const list: DekurzSectionRecord[] = [];
  for (const { section, data, storeKey } of chosen) {
    const type = String(section.props.type);
    if (type === 'b-lv' && data) {
      list.push(...findLvsForBlv(section, data, storeKey, isSingleBlock, true));
      continue;
    }
    const found = PRESCRIPTIONS.includes(type) && data ? new HrHelper({ data }).findBefore('vd', section) : false;
    const diagnosis = found ? found.toJson() : undefined;
    if (!diagnosis) {
      list.push(section);
      continue;
    }
    const known = list.findIndex((each) => each.props.type === 'vd' && diagnosisOf(each) === diagnosisOf(diagnosis));
    if (known < 0) list.push(diagnosis, section);
    else list.splice(known + 1, 0, section);
  }
  return list;
}
