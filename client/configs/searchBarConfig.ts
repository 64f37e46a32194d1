import { parseSearchQuery } from 'shared/cleverData';
import type { SearchItem } from 'shared/search-result';
import type { AddableItem, BulkAction, Chosen, ResultAction, SearchActions } from '#configs/search-actions/base';
import { calendar } from '#configs/search-actions/calendar';
import { codeLists } from '#configs/search-actions/code-lists';
import { devices } from '#configs/search-actions/devices';
import { history } from '#configs/search-actions/history';
import { patients } from '#configs/search-actions/patients';
import { prints } from '#configs/search-actions/prints';
import { templates } from '#configs/search-actions/templates';
import { defaultTags, validSourceTags } from '#configs/search-tags';
import { availableOf } from '#libs/user-action';

/** What a class of results offers and does on Enter; the subjects tell. */

const subjects = [patients, calendar, codeLists, templates, history, devices, prints];
const joined = <K extends keyof SearchActions>(member: K): NonNullable<SearchActions[K]> =>
  Object.assign({}, ...subjects.map((subject) => subject[member]));

export const actionMap = joined('actions');
const defaultActions = joined('default');
const bulkActions = joined('bulk');
const addableTags = joined('addable');

/** What stands here is offered behind every tag. */
const ANY_TAG = '*';

export const searchBarConfig = {
  getActionFor: (item: SearchItem | undefined, chosen: Chosen): readonly ResultAction[] =>
    !item || item.disabled ? [] : availableOf(actionMap[item.classId], [item], chosen),

  getDefaultActionFor(item: SearchItem | undefined, chosen: Chosen): ResultAction | undefined {
    const id = item && defaultActions[item.classId]?.();
    return id ? searchBarConfig.getActionFor(item, chosen).findLast((action) => action.id === id) : undefined;
  },

  getBulkActionsFor: ([first, ...others]: readonly SearchItem[], chosen: Chosen): readonly BulkAction[] =>
    first ? availableOf(bulkActions[first.classId], [first, ...others], chosen) : [],

  /** What can be created from the typed text; nothing without a name for it. */
  parseAddableActions(query: string): readonly AddableItem[] {
    const { tags, text } = parseSearchQuery(query, defaultTags, validSourceTags);
    if (!/^[\p{L}\d]/u.test(text)) return [];
    return [...new Set(tags), ANY_TAG].flatMap((tag) => availableOf(addableTags[tag], query));
  },
};
