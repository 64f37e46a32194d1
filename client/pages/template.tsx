import './template.css';
import '../resources/entry/session.css';
import { Textarea, TextInput } from '@mantine/core';
import { useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { sessionInfo } from '#configs/session-info';
import { createCbGotoOpenEntry, createCbNavigateTo } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { dispatch, globalState } from '#libs/store';
import { keepTyping, leadOn } from '#libs/type-ahead';
import { unsavedTemplates } from '#libs/unsaved-templates';
import { blurActiveElement } from '#libs/view-models';
import { changeLayout, sagaSetSpeedDialItems } from '#reducers/app';
import { selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { sagaExportVzor, selCurrentPatientId, serCreateVzor } from '#reducers/patient';
import { redSearchSaveUi } from '#reducers/search';
import type { SpeedDialItem } from '#reducers/slice-reducers-helpers';
import { actionDropdown } from '#resources/components/action-dropdown';
import { BottomButtons } from '#resources/components/bottom-buttons.tsx';
import { Icon } from '#resources/components/icon.tsx';
import { EditorPlace } from '#resources/editor/editor-multi.tsx';
import { askForType, typeRows } from '#resources/entry/document-type';
import { TemplateModel, type TemplateValues } from '#resources/models/template';
import { OpenTemplate } from '#resources/template/open-template';
import { firstProblem, isFilled } from '#resources/validation/sharedValidationRules';
import { templatesRepo } from '#sagas/apis/templates';
import type { RouteParams } from '#services/router';

/** The template of an id, else a new one, which may have been prepared. What was written last is stored before anything is read. */
async function openTemplate(id = 'new'): Promise<TemplateModel> {
  const prepared = templatesRepo._createItem;
  templatesRepo._createItem = undefined;
  const unsaved = [...unsavedTemplates].filter((each) => each instanceof TemplateModel);
  await Promise.all(unsaved.map((template) => template.save()));
  if (id === 'new') return new TemplateModel(prepared ?? {});
  const kept = unsaved.find((template) => template.record._id === id && unsavedTemplates.has(template));
  if (kept) return kept;
  try {
    return new TemplateModel(await templatesRepo.getById(id));
  } catch (error) {
    console.error(`the template ${id} can not be opened`, error);
    dispatch(redAddUiMessage({ text: 'Vzor sa nepodarilo otvoriť, možno ho medzitým niekto zmazal.', severity: 5, autoremove: 10_000 }));
    return new TemplateModel({});
  }
}

/** Where a template is written. Every navigation to this page opens one anew. */
export default function TemplatePage({ params }: { readonly params: RouteParams }) {
  const [opened, setOpened] = useState<{ readonly params: RouteParams; readonly model: TemplateModel }>();
  useEffect(() => {
    dispatch(changeLayout({ showRightPanel: false }));
  }, []);
  useEffect(() => {
    let isLeft = false;
    const opened = openTemplate(params.id).then((model) => {
      if (!isLeft) setOpened({ params, model });
      return undefined;
    });
    leadOn();
    keepTyping(opened);
    return () => {
      isLeft = true;
    };
  }, [params]);
  return opened?.params === params ? <Form key={opened.model.key} model={opened.model} /> : null;
}

/** What can be done with a template that is stored. */
function actionsOf(model: TemplateModel): readonly SpeedDialItem[] {
  const isAvailable = () => Boolean(model.record._id) && !model.isFrozen();
  const save = () => {
    blurActiveElement();
    if (selCurrentPatientId(globalState())) createCbGotoOpenEntry()();
    else createCbNavigateTo('stack')();
  };
  const remove = async () => {
    blurActiveElement();
    const { wasCancelled } = await openPrompt({ body: 'Ste si istý, že chcete zmazať vzor?', focusCancel: true });
    if (wasCancelled) return;
    await model.save(); // what is on its way to the store would come back
    if (model.record._id && (await templatesRepo.remove(model.record._id))) dispatch(redSearchSaveUi({ clear: true }));
  };
  /** As it stands on the page, without what ties it to the store. */
  const stored = async () => {
    blurActiveElement();
    if (!(await model.save())) return undefined;
    const { _id, _rev, ...template } = model.record;
    return template;
  };
  const exportIt = async () => {
    const template = await stored();
    if (template) dispatch(sagaExportVzor({ data: [template] }));
  };
  const copy = async () => {
    const { source: _source, owner: _owner, ...template } = (await stored()) ?? {};
    if (Object.keys(template).length > 0) dispatch(serCreateVzor({ data: template }));
  };
  return [
    { label: 'Uložiť', icon: 'save', isAvailable, callback: save },
    { label: 'Zmazať', icon: 'delete', style: 'danger', isAvailable, callback: () => void remove() },
    { label: 'Exportovať', icon: 'import_export', isAvailable, callback: () => void exportIt() },
    { label: 'Kopírovať', icon: 'content_copy', isAvailable, callback: () => void copy() },
  ];
}

function Form({ model }: { readonly model: TemplateModel }) {
  const [view] = useState(() => new OpenTemplate(model));
  const scroller = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLInputElement>(null);
  const [scrollContainer] = useState(() => () => scroller.current);
  const { _id: id } = useSyncExternalStore(model.subscribe, () => model.record);
  // After the editor has its place, and before it loses it.
  useLayoutEffect(() => {
    view.attach();
    return () => view.detach();
  }, [view]);
  useEffect(() => {
    if (!model.values.title) title.current?.focus();
  }, [model]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with its id the template gets its actions
  const items = useMemo(() => actionsOf(model), [model, id]);
  useEffect(() => void dispatch(sagaSetSpeedDialItems({ items })), [items]);
  return (
    <section className="template-page" aria-label="Vzor">
      <Members model={model} title={title} />
      <section className="session-view" aria-label="Obsah vzoru">
        <div className="scroller" ref={scroller}>
          <EditorPlace editor={view.editor} scrollContainer={scrollContainer} />
        </div>
        <ContentBar model={model} view={view} />
      </section>
      <footer>
        <BottomButtons items={items} />
      </footer>
    </section>
  );
}

const useValues = (model: TemplateModel) => useSyncExternalStore(model.subscribe, () => model.values);

/** Whether another template has the shortcut. That doesn't keep this one from being stored. */
function useShortcutTaken(model: TemplateModel, shortcut: string): boolean {
  const [taken, setTaken] = useState('');
  useEffect(() => {
    let isLate = false;
    model.isShortcutTaken().then(
      (isTaken) => isLate || setTaken(isTaken ? shortcut : ''),
      () => isLate || setTaken(shortcut),
    );
    return () => {
      isLate = true;
    };
  }, [model, shortcut]);
  return shortcut !== '' && taken === shortcut;
}

/** What belongs to the template as a whole. Of a shared collection only what concerns this practice can be changed. */
function Members({ model, title }: { readonly model: TemplateModel; readonly title: React.Ref<HTMLInputElement> }) {
  const values = useValues(model);
  const { source, _id } = model.record;
  const isShared = Boolean(source);
  const isOwner = model.owner === selCurrentUser(globalState()).userName;
  const isTaken = useShortcutTaken(model, values.shortcut);
  const input = (name: Exclude<keyof TemplateValues, 'hide'>, label: string, readOnly = false) => ({
    label,
    readOnly,
    autoComplete: 'off',
    value: values[name],
    onChange: ({ currentTarget }: { readonly currentTarget: { readonly value: string } }) => model.edit(name, currentTarget.value),
    onBlur: () => void model.save(),
  });
  return (
    <div className="members">
      <TextInput
        {...input('title', 'Titul', isShared)}
        ref={title}
        error={_id && firstProblem(values.title, [['Údaj musí byť vyplnený', isFilled]])}
      />
      <TextInput {...input('shortcut', 'Skratka')} error={isTaken && 'Skratka už je používaná.'} />
      <Textarea {...input('description', 'Popis', isShared)} rows={3} />
      <TextInput {...input('vars', 'Premenné')} />
      <TextInput {...input('tags', 'Štítky')} />
      <TextInput {...input('allowedUsers', 'Užívatelia', !isOwner)} />
      <TextInput {...input('allowedIdentities', 'Identity', !isOwner)} />
    </div>
  );
}

/** What the template tells the entry that it comes into, and whether it is offered. */
function ContentBar({ model, view: { editor } }: { readonly model: TemplateModel; readonly view: OpenTemplate }) {
  const { type, summary, hide } = useValues(model);
  const { source } = model.record;
  const isShared = Boolean(source);
  const info = type ? { type, state: 0 } : undefined;
  const name = sessionInfo(info, 'type-title') ?? 'žiaden';
  const choose = async (chosen: string) => {
    const content = await askForType(editor, model.values.type, chosen);
    if (!content) return;
    if (content === 'goes') model.edit('content', '');
    model.edit('type', chosen);
  };
  return (
    <footer>
      <button
        type="button"
        title={name}
        aria-label={`typ záznamu: ${name}`}
        disabled={isShared}
        onClick={({ currentTarget }) =>
          actionDropdown.open(
            currentTarget,
            typeRows((chosen) => void choose(chosen)),
            { dropup: true },
          )
        }
      >
        <Icon name={sessionInfo(info, 'type-icon') ?? 'not_interested'} />
      </button>
      <input
        className="summary"
        aria-label="Zhrnutie"
        readOnly={isShared}
        value={summary}
        onChange={({ currentTarget }) => model.edit('summary', currentTarget.value)}
      />
      <label>
        <input type="checkbox" checked={hide} onChange={({ currentTarget }) => model.edit('hide', currentTarget.checked)} />
        Skryť
      </label>
      {source && <span className="chip">{source}</span>}
    </footer>
  );
}
