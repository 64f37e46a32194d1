import { useState } from 'react';
import { TAG_TYPES } from 'shared/lab-catalogue';
import { useLab } from './context.ts';
import { Popup } from './popup.tsx';
import type { LabFilter } from './search-api.ts';

const FILTERS = 'veskFilters';

/** As the doctor left them the last time. */
export function rememberedFilters(filters: readonly LabFilter[]): readonly LabFilter[] {
  const names = localStorage.getItem(FILTERS)?.split(',').filter(Boolean) ?? [];
  return names.length > 0 ? filters.map((filter) => ({ ...filter, value: names.includes(filter.name) })) : filters;
}

function SaveTemplate({ onClose }: { readonly onClose: () => void }) {
  const { page, selection } = useLab();
  const [name, setName] = useState('');
  const save = () => {
    if (!name.trim()) return;
    page.api.saveTemplate(name.trim(), selection.tags);
    onClose();
  };
  return (
    <Popup title="Ulož vzor" okText="Uložiť" onOk={save} onClose={onClose}>
      <input aria-label="Názov vzoru" placeholder="Názov vzoru" value={name} onChange={({ target }) => setName(target.value)} />
    </Popup>
  );
}

function RemoveTemplate({ onClose }: { readonly onClose: () => void }) {
  const { page, selection } = useLab();
  const remove = () => {
    const label = page.activeItem()?.label;
    if (label !== undefined) {
      page.api.removeTemplate(label);
      const tags = selection.tags.filter((item) => !(item.type === TAG_TYPES.my && item.label === label));
      page.state.change({ tags, tempTags: [] });
    }
    onClose();
  };
  return (
    <Popup title="Zmazať vzor" okText="Zmazať" onOk={remove} onClose={onClose}>
      <p>Ste si istý že chcete zmazať vzor ?</p>
    </Popup>
  );
}

/** What the search looks for, and the doctor's own templates. */
export function Filter() {
  const { page, selection } = useLab();
  const { filters } = selection;
  const [question, ask] = useState<'save' | 'remove'>();
  const onClose = () => ask(undefined);
  const turn = (name: string, value: boolean) => {
    const changed = filters.map((filter) => (filter.name === name ? { ...filter, value } : filter));
    const names = changed.filter((filter) => filter.value).map((filter) => filter.name);
    localStorage.setItem(FILTERS, names.join(','));
    page.setFilters(changed);
  };
  return (
    <div className="filter">
      {filters.map(({ name, label, value }) => (
        <label key={name}>
          <input type="checkbox" checked={value} onChange={({ target }) => turn(name, target.checked)} />
          {label}
        </label>
      ))}
      {filters.some(({ name }) => name === TAG_TYPES.my) && (
        <button
          type="button"
          title="Umožní uchovať vlastný vzor, ktorý sa bude ponúkať vo vyhľadávaní."
          disabled={selection.tags.length === 0}
          onClick={() => ask('save')}
        >
          Ulož vzor
        </button>
      )}
      {page.isOwnTemplateActive() && (
        <button type="button" onClick={() => ask('remove')}>
          Zmazať vzor
        </button>
      )}
      {question === 'save' && <SaveTemplate onClose={onClose} />}
      {question === 'remove' && <RemoveTemplate onClose={onClose} />}
    </div>
  );
}
