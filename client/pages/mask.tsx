import '../styles/mask-panel.css';
import { Textarea, TextInput } from '@mantine/core';
import equal from 'fast-deep-equal';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { JSONToDekurz } from 'zavuvavez/data';
import { createCbNavigateTo } from '#libs/callback-repo';
import { openPrompt } from '#libs/dialogs';
import { maskSections, switchesOfContent } from '#libs/history-masks';
import { eventAggregator } from '#libs/page-events';
import { buildRefKey } from '#libs/ref-helpers';
import { dispatch } from '#libs/store';
import { blurActiveElement, setVmRef, unsetVmRef } from '#libs/view-models';
import { sagaSetSpeedDialItems } from '#reducers/app';
import { redAddUiMessage } from '#reducers/messages';
import { redSearchSaveUi } from '#reducers/search';
import { AS_FORM, EditorMulti, EditorPlace } from '#resources/editor/editor-multi.tsx';
import masks, { type Mask } from '#sagas/apis/masks';
import type { RouteParams } from '#services/router';

type Written = Pick<Mask, 'title' | 'description' | 'content'>;

const isNamed = ({ title }: Written): boolean => Boolean(title?.trim());

/** A mask that is being written: saved one version after the other, so that none gets lost. */
class EditedMask {
  #stored: Mask;
  /** Nothing of a new one. */
  #saved: Written | undefined;
  #saving: Promise<void> | undefined;
  #isDeleted = false;
  #read: () => Written;

  constructor(stored: Mask, read: () => Written) {
    this.#stored = stored;
    this.#read = read;
    if (stored._id) this.#saved = read();
  }

  get id(): string | undefined {
    return this.#stored._id;
  }

  /** Ends when what is written now is stored, or can't be. One without a title isn't kept. */
  save(): Promise<void> {
    this.#saving ??= this.#saveAll().finally(() => {
      this.#saving = undefined;
    });
    return this.#saving;
  }

  async #saveAll(): Promise<void> {
    for (let written = this.#read(); !this.#isDeleted && isNamed(written) && !equal(written, this.#saved); written = this.#read()) {
      const { id: storedId, rev } = (await masks.put({ ...this.#stored, ...written })) ?? {};
      const id = buildRefKey('mask');
      dispatch(redAddUiMessage(storedId ? { id, text: true } : { id, text: 'Masku sa nepodarilo uložiť.', severity: 10 }));
      if (!storedId) return;
      this.#stored = { _id: storedId, ...(rev && { _rev: rev }) };
      this.#saved = written;
      dispatch(redSearchSaveUi({ clear: true }));
    }
  }

  /** The page goes, and with it what is read from. */
  leave(): void {
    const last = this.#read();
    this.#read = () => last;
    void this.save();
  }

  /** Nothing is saved any more, not even what is under way. */
  async end(): Promise<void> {
    this.#isDeleted = true;
    await this.#saving;
  }
}

/** A mask of the history with switches for every section. What is changed is saved by itself. */
export default function MaskPage({ params }: { readonly params: RouteParams }) {
  const { id, title } = params;
  /** Where a mask was deleted. Until the user is led on, a new one stands there. */
  const [deletions, setDeletions] = useState<readonly RouteParams[]>([]);
  const isDeleted = deletions.includes(params);
  const key = [id, title, deletions.length].join('/');
  const [loaded, setLoaded] = useState<{ readonly key: string; readonly mask: Mask }>();
  useEffect(() => {
    let isAwaited = true;
    const show = (mask: Mask) => isAwaited && setLoaded({ key, mask });
    if (!id || id === 'new' || isDeleted) show(title && !isDeleted ? { title } : {});
    else
      masks.getById(id).then(show, () => {
        show({});
        dispatch(redAddUiMessage({ text: 'Táto maska už neexistuje.', severity: 5, autoremove: 4000 }));
      });
    return () => {
      isAwaited = false;
    };
  }, [key, id, title, isDeleted]);
  const startAnew = () => {
    setDeletions([...deletions, params]);
    createCbNavigateTo('mask')();
  };
  return loaded?.key === key ? <MaskForm key={key} mask={loaded.mask} onDeleted={startAnew} /> : null;
}

/** Whoever has given it a name goes on with its switches. */
function buildEditor({ title, content }: Mask): EditorMulti {
  const sections = maskSections();
  const editor = new EditorMulti({ appData: {}, options: { ...AS_FORM, sections } });
  editor.setValue(JSONToDekurz(switchesOfContent(content, sections), sections), 'mask', Boolean(title));
  return editor;
}

function MaskForm({ mask, onDeleted }: { readonly mask: Mask; readonly onDeleted: () => void }) {
  const [editor] = useState(() => buildEditor(mask));
  const [title, setTitle] = useState(mask.title ?? '');
  const [description, setDescription] = useState(mask.description ?? '');
  const [isMissing, setIsMissing] = useState(false);
  const texts = useRef({ title, description });
  texts.current = { title, description };
  const titleField = useRef<HTMLInputElement>(null);
  const edited = useRef<EditedMask>(undefined);
  const latest = useRef(onDeleted);
  latest.current = onDeleted;

  // Before the editor leaves its place, what is in it can still be read.
  useLayoutEffect(() => {
    const current = new EditedMask(mask, () => ({ ...texts.current, content: editor.getValue() ?? '' }));
    edited.current = current;
    if (!mask.title) titleField.current?.focus();
    const remove = async () => {
      blurActiveElement();
      const { wasCancelled } = await openPrompt({ body: 'Ste si istý, že chcete zmazať masku?', focusCancel: true });
      const { id } = current;
      if (wasCancelled || !id) return;
      await current.end();
      await masks.remove(id);
      eventAggregator.publish('MASK_DELETED', id);
      dispatch(redSearchSaveUi({ clear: true }));
    };
    dispatch(
      sagaSetSpeedDialItems({
        items: [{ label: 'Zmazať', icon: 'delete', isAvailable: () => Boolean(current.id), callback: remove }],
      }),
    );
    setVmRef('mask', { viewModel: { settled: () => current.save() } });
    const stop = eventAggregator.subscribe('MASK_DELETED', async (id) => {
      if (id !== current.id) return;
      await current.end();
      latest.current();
    });
    return () => {
      current.leave();
      stop();
      unsetVmRef('mask');
    };
  }, [mask, editor]);

  return (
    <section className="panel mask-page" aria-label="Maska" onBlur={() => void edited.current?.save()}>
      <TextInput
        ref={titleField}
        label="Titul"
        value={title}
        error={isMissing && !title.trim() && 'Údaj musí byť vyplnený'}
        onChange={({ currentTarget }) => setTitle(currentTarget.value)}
      />
      <Textarea label="Popis" value={description} onChange={({ currentTarget }) => setDescription(currentTarget.value)} />
      <h2>Obsah</h2>
      <div className="content" onBlur={() => setIsMissing(true)}>
        <EditorPlace editor={editor} />
      </div>
    </section>
  );
}
