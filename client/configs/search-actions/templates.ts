import { propsOf } from 'shared/search-result';
import { lastKeyStroke } from '#configs/hotkeyConfig';
import {
  type BulkAction,
  closeSearchBar,
  idOf,
  isInContext,
  type ResultAction,
  type SearchActions,
  searchAgain,
  searchFor,
  textOf,
} from '#configs/search-actions/base';
import { createCbNavigateTo } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { exportTemplates, fetchTemplates } from '#libs/found-templates';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { selRouteName } from '#reducers/app';
import { selSeesSessionEditor, serCreateVzor } from '#reducers/patient';

/** Asks, and then deletes. Whoever changes his mind is back where he was. */
async function confirmDeletion(body: string, remove: () => Promise<unknown>): Promise<void> {
  const { wasCancelled } = await openPrompt({ body, focusCancel: true });
  if (!wasCancelled) await remove();
  searchAgain();
}

const templateStore = () => import('#sagas/apis/templates');

async function removeTemplates(ids: readonly string[]): Promise<void> {
  const [{ templatesRepo }, { syncTemplatesWithRemoteDb }] = await Promise.all([templateStore(), import('#sagas/apis/template-replica')]);
  await Promise.all(ids.map((id) => templatesRepo.remove(id)));
  await syncTemplatesWithRemoteDb();
}

const SELECTED_TEMPLATES = 'Ste si istý, že chcete zmazať vybrané vzory?';

/** The entry that is being written fills the template in. */
const forEditor = (look: Pick<ResultAction, 'label' | 'icon'>, action: string): ResultAction => ({
  ...look,
  isAvailable: () => selRouteName(globalState()) === 'patient' && selSeesSessionEditor(globalState()),
  callback: ([item]) => {
    closeSearchBar();
    eventAggregator.publish('editor_field_action', { data: { action, data: { template: String(idOf(item)), isTemplateId: true } } });
  },
});

const exportAction: BulkAction = {
  label: 'exportovať',
  icon: 'import_export',
  keyShortcut: lastKeyStroke('sbActionExport'),
  callback: exportTemplates,
};

/** Templates of entries, and masks of the history. */
export const templates: SearchActions = {
  actions: {
    vzor: [
      {
        id: 'edit-template',
        label: 'upraviť',
        icon: 'edit',
        keyShortcut: lastKeyStroke('sbActionOpen'),
        callback: ([item]) => {
          closeSearchBar();
          createCbNavigateTo('template', { id: idOf(item) })();
        },
      },
      {
        label: 'zmazať',
        icon: 'delete',
        keyShortcut: lastKeyStroke('sbActionDelete'),
        callback: ([item]) => confirmDeletion('Ste si istý, že chcete zmazať vzor?', () => removeTemplates([String(idOf(item))])),
      },
      {
        label: 'všetky vzory s rovnakým zdrojom',
        icon: 'filter_list',
        isAvailable: ([item]) => Boolean(propsOf(item).source),
        callback: ([item]) => searchFor(`@vzor zdroj="${propsOf(item).source}"`),
      },
      {
        label: 'zmazať všetky s rovnakým zdrojom',
        icon: 'delete_forever',
        isAvailable: ([item]) => Boolean(propsOf(item).source),
        callback: ([item]) =>
          confirmDeletion(SELECTED_TEMPLATES, async () => {
            const rows = await (await templateStore()).templatesRepo.getBySource(String(propsOf(item).source));
            await removeTemplates(rows.map(({ id }) => id));
          }),
      },
      {
        label: 'kopírovať',
        icon: 'content_copy',
        callback: async ([item]) => {
          const [{ source: _source, owner: _owner, ...template } = {}] = await fetchTemplates([item]);
          closeSearchBar();
          dispatch(serCreateVzor({ data: template }));
        },
      },
      exportAction,
      {
        label: 'vložiť ako text',
        icon: 'text_format',
        keyShortcut: lastKeyStroke('insertTemplateAsText'),
        isAvailable: (_items, { token }) => Boolean(token),
        callback: async ([item], { token }) => {
          const [template] = await fetchTemplates([item]);
          const filled = { ...item, payloadSlim: { ...item.payloadSlim, props: { ...template } } };
          eventAggregator.publish('search_result_action', { action: 'insert_template_text', token, item: filled });
        },
      },
      {
        label: 'vkladať po sekciách',
        icon: 'toc',
        isAvailable: (_items, { token }) => Boolean(token),
        callback: ([item], { token }) => eventAggregator.publish('search_result_action', { action: 'continue_with_vzor', token, item }),
      },
      forEditor({ label: 'do pamäťovej schránky', icon: 'archive' }, 'template_to_clipboard'),
      forEditor({ label: 'vytlačiť', icon: 'print' }, 'template_to_print'),
    ],
    maska: [
      {
        id: 'mask-panel-load',
        label: 'načítať',
        icon: 'file_download',
        keyShortcut: lastKeyStroke('sbSelectFocusedItem'),
        isAvailable: () => isInContext('mask-panel-load'),
        callback: ([item], { focusedIndex }) => {
          const { content, title } = propsOf(item);
          closeSearchBar(focusedIndex);
          eventAggregator.publish('section_editor_set_value', { title: String(title ?? ''), content: String(content ?? '') });
        },
      },
      {
        id: 'edit-mask',
        label: 'upraviť',
        icon: 'edit',
        keyShortcut: lastKeyStroke('sbActionOpen'),
        callback: ([item]) => createCbNavigateTo('mask', { id: idOf(item) })(),
      },
      {
        label: 'zmazať',
        keyShortcut: lastKeyStroke('sbActionDelete'),
        callback: ([item]) =>
          confirmDeletion('Ste si istý, že chcete zmazať masku?', async () => {
            const id = String(idOf(item));
            await (await import('#sagas/apis/masks')).default.remove(id);
            eventAggregator.publish('MASK_DELETED', id);
          }),
      },
    ],
  },
  default: {
    vzor: () => 'edit-template',
    maska: () => (isInContext('mask-panel-load') ? 'mask-panel-load' : 'edit-mask'),
  },
  addable: {
    maska: [
      {
        label: 'Nová maska histórie',
        icon: 'filter_list',
        callback: (query) => createCbNavigateTo('mask', { id: 'new', title: textOf(query) })(),
      },
    ],
    vzor: [
      {
        label: 'Nový vzor',
        icon: 'picture_in_picture',
        callback: (query) => dispatch(serCreateVzor({ data: { title: textOf(query) } })),
      },
    ],
  },
  bulk: {
    vzor: [
      exportAction,
      {
        label: 'zmazať',
        icon: 'delete',
        keyShortcut: lastKeyStroke('sbActionDelete'),
        callback: (items) => confirmDeletion(SELECTED_TEMPLATES, () => removeTemplates(items.map((item) => String(idOf(item))))),
      },
    ],
  },
};
