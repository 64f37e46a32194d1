import type { DekurzJSON } from 'shared/entry-json';
import { newId } from 'shared/new-id';
import { htmlToText } from 'zavuvavez/clean-html';
import { dekurzToJSON, JSONToDekurz, JSONToSectionsArray } from 'zavuvavez/data';
import { getVeskSectionsForHrType, getVeskSectionsForTemplates } from 'zavuvavez/vesk-setup';
import { globalState } from '#libs/store';
import { offerConditionOf, withOrdinaryBlanks } from '#libs/template-markers';
import { noteUntitled, sendBeforeEnd, unsavedTemplates } from '#libs/unsaved-templates';
import { selCurrentUser } from '#reducers/current-user';
import type { Template } from '#sagas/apis/template-index';
import { sendTemplates } from '#sagas/apis/template-replica';
import { templatesRepo, VAR_TAG_SEPARATOR } from '#sagas/apis/templates';

/** A template as it is edited: lists are texts, the content is markup. */
export interface TemplateValues {
  readonly title: string;
  readonly shortcut: string;
  readonly description: string;
  readonly summary: string;
  readonly vars: string;
  readonly tags: string;
  readonly allowedUsers: string;
  readonly allowedIdentities: string;
  readonly hide: boolean;
  readonly type: string;
  readonly content: string;
}
type Name = keyof TemplateValues;

const join = (list: readonly string[] = []): string => list.join(VAR_TAG_SEPARATOR);
const split = (text: string): string[] => text.split(VAR_TAG_SEPARATOR).flatMap((part) => part.trim() || []);

const textsOf = ({ data, content = '', ...template }: Template): TemplateValues => ({
  title: template.title ?? '',
  shortcut: template.shortcut ?? '',
  description: template.description ?? '',
  summary: template.summary ?? '',
  vars: join(Object.entries(template.vars ?? {}).map(([name, value]) => `${name}=${value}`)),
  tags: join(template.tags),
  allowedUsers: join(template.allowedUsers),
  allowedIdentities: join(template.allowedIdentities),
  hide: Boolean(template.hide),
  type: template.type ?? '',
  content: data ? JSONToDekurz(data, getVeskSectionsForTemplates(getVeskSectionsForHrType(template.type))) : content,
});

/** What stands behind the first "=" is the value, with all that it holds. */
const parseVariables = (text: string): Record<string, string> =>
  Object.fromEntries(
    split(text).flatMap((part) => {
      const [, name = '', value = ''] = part.match(/^([^=]*)=(.*)$/s) ?? [];
      return name.trim() ? [[name.trim(), value.trim()]] : [];
    }),
  );

/** What each of the texts is in the stored template. */
const storedForms: { readonly [name in Name]: (value: never) => Partial<Template> } = {
  title: (title: string) => ({ title }),
  shortcut: (shortcut: string) => ({ shortcut: shortcut.trim() }),
  description: (description: string) => ({ description }),
  summary: (summary: string) => ({ summary }),
  vars: (text: string) => ({ vars: parseVariables(text) }),
  tags: (text: string) => ({ tags: split(text) }),
  allowedUsers: (text: string) => ({ allowedUsers: split(text) }),
  allowedIdentities: (text: string) => ({ allowedIdentities: split(text) }),
  hide: (hide: boolean) => ({ hide }),
  type: (type: string) => ({ type }),
  content: (html: string) => ({ data: dekurzToJSON(html), if: offerConditionOf(html) }),
};

const MOST_WORDS = 6;

function firstWords(data: DekurzJSON = {}): string {
  const texts = JSONToSectionsArray(data).flatMap(({ value }) =>
    Object.values(value).map((field) => withOrdinaryBlanks(htmlToText(field.value)).trim()),
  );
  return texts.find(Boolean)?.split(' ').slice(0, MOST_WORDS).join(' ') ?? '';
}

const SAVED_AFTER = 1000;
const TRIED_AGAIN_AFTER = 10_000;

/**
 * The template on the page. What is changed is stored after a moment, and a failure leaves it here until the store has taken it. Only
 * what the user has changed is written: the rest stays as others have it by then.
 */
export class TemplateModel {
  /** Names it while it has no id yet. */
  readonly key = newId();
  #record: Template;
  #edits: Partial<TemplateValues> = {};
  #values: TemplateValues;
  /** The last title that the user gave it. */
  #title = '';
  #isDeleted = false;
  #saving: Promise<unknown> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #listeners = new Set<() => void>();
  /** Brings what is being typed in the editor to this model. */
  collect: () => unknown = () => {};

  /** A new template that begins with something is worth to be stored as it is. */
  constructor(record: Template) {
    this.#record = record;
    this.#title = record.title ?? '';
    this.#values = textsOf(record);
    if (!record._id && !this.#isBlank()) unsavedTemplates.add(this);
  }

  get record(): Template {
    return this.#record;
  }
  get values(): TemplateValues {
    return this.#values;
  }
  /** Nobody's template becomes that of whoever changes it. A shared collection has no owner here. */
  get owner(): string | undefined {
    const { owner, source } = this.#record;
    return owner || (source ? undefined : selCurrentUser(globalState()).userName);
  }
  isFrozen = (): boolean => this.#isDeleted;

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };
  #tell(): void {
    for (const listener of this.#listeners) listener();
  }

  edit = <N extends Name>(name: N, value: TemplateValues[N]): void => {
    if (this.#isDeleted || value === this.#values[name]) return;
    this.#edits = { ...this.#edits, [name]: value };
    this.#values = { ...this.#values, [name]: value };
    unsavedTemplates.add(this);
    // Half a name would take the template away from somebody.
    if (!name.startsWith('allowed')) this.#saveAfter(SAVED_AFTER);
    this.#tell();
  };

  #isBlank(): boolean {
    const { hide: _hide, type: _type, content, ...texts } = this.#values;
    return Object.values(texts).every((text) => !text.trim()) && !firstWords(dekurzToJSON(content));
  }

  /** Answers whether the store has everything that was written by now. */
  save = (): Promise<boolean> => {
    clearTimeout(this.#timer);
    const saved = this.#saving.then(this.#store).catch((error: unknown) => {
      console.error('a template was not saved', error);
      return false;
    });
    this.#saving = saved;
    void saved.then((isSaved) => {
      if (!isSaved && this.#saving === saved) this.#saveAfter(TRIED_AGAIN_AFTER);
    });
    return saved;
  };
  #saveAfter(pause: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.save, pause);
  }

  #store = async (): Promise<boolean> => {
    if (!unsavedTemplates.has(this)) return true;
    if (!this.#record._id && this.#isBlank()) {
      unsavedTemplates.delete(this);
      return true;
    }
    const base = await this.#latest();
    const edits = this.#edits;
    const changed = Object.entries(edits).map(([name, value]) => storedForms[name as Name](value as never));
    const { content, ...template }: Template = Object.assign({}, base, ...changed);
    const isOfOthers = base !== this.#record;
    const isTitled = Boolean(this.#values.title.trim()) || (isOfOthers && edits.title === undefined);
    const title = isTitled ? template.title : this.#title || firstWords(template.data) || template.shortcut;
    const written = {
      ...template,
      ...(content && !template.data && { content }),
      ...(this.owner && { owner: this.owner }),
      title: title || 'Vzor bez titulu',
    };
    const result = await templatesRepo.put(written);
    if (this.#isDeleted) return true;
    if (!result?.rev || !result.id) return false;
    // It may have become a template of its own, with another title.
    const isElsewhere = written._id !== undefined && written._id !== result.id;
    this.#record = isElsewhere ? await templatesRepo.getById(result.id) : { ...written, _id: result.id, _rev: result.rev };
    if (isOfOthers || isElsewhere) {
      this.collect();
      this.#values = { ...textsOf(this.#record), ...edits, ...this.#edits };
    }
    if (isTitled) this.#title = this.#record.title ?? '';
    noteUntitled(result.id, isTitled ? undefined : written.title);
    // What was changed meanwhile is stored next.
    this.#edits = Object.fromEntries(Object.entries(this.#edits).filter(([name, value]) => edits[name as Name] !== value));
    if (Object.keys(this.#edits).length === 0) unsavedTemplates.delete(this);
    sendBeforeEnd(sendTemplates);
    this.#tell();
    return true;
  };

  /** Somebody may have changed something else of the template: that stays. */
  async #latest(): Promise<Template> {
    const { _id, _rev } = this.#record;
    const stored = _id ? await templatesRepo.getById(_id).catch(() => undefined) : undefined;
    if (!stored || stored._rev === _rev) return this.#record;
    this.collect();
    const [before, now] = [textsOf(this.#record), textsOf(stored)];
    return Object.keys(this.#edits).every((name) => before[name as Name] === now[name as Name]) ? stored : this.#record;
  }

  /** The templates have changed. Answers whether this one is still there; what others have made of it is taken over. */
  async follow(): Promise<boolean> {
    await this.#saving;
    const { _id, _rev } = this.#record;
    if (!_id || unsavedTemplates.has(this) || this.#isDeleted) return true;
    const stored = await templatesRepo
      .getById(_id)
      .catch((error: { readonly status?: number }) => (error.status === 404 ? null : undefined));
    this.collect();
    if (unsavedTemplates.has(this) || _rev !== this.#record._rev) return true;
    if (stored === null) return false;
    if (!stored || stored._rev === _rev) return true;
    this.#record = stored;
    this.#title = stored.title ?? '';
    this.#values = textsOf(stored);
    this.#tell();
    return true;
  }

  /** The user has deleted it: nothing of it comes back. */
  forget(): void {
    this.#isDeleted = true;
    clearTimeout(this.#timer);
    unsavedTemplates.delete(this);
    if (this.#record._id) noteUntitled(this.#record._id);
  }

  /** Whether another template is found by this one's shortcut. */
  async isShortcutTaken(): Promise<boolean> {
    const shortcut = this.#values.shortcut.trim();
    if (!shortcut) return false;
    const rows = await templatesRepo.getByShortcut(shortcut);
    return rows.some(({ id, doc }) => id !== this.#record._id && !doc.hide);
  }
}
