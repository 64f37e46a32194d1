import './file-browser.css';
import { Button, TextInput } from '@mantine/core';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { formatDate } from 'shared/dates';
import { escapeHtml } from 'shared/escape-html';
import { matchesKey } from 'shared/keys';
import type { FolderItem } from 'shared/requests/files';
import hotkeyMap from '#configs/hotkeyMap';
import { simpleConfirmDialog } from '#libs/dialogs';
import { type Failure, normalizeError } from '#libs/errors';
import { browseFolder, changeFolder, downloadFile, type FolderChange, tellFileFailure, uploadFile } from '#libs/files';
import { Dialog } from '#resources/components/dialog.tsx';
import { Icon } from '#resources/components/icon.tsx';
import type { DialogProps } from '#services/dialogs';

const TOP = 'md://';
const { compare } = new Intl.Collator('sk', { numeric: true });
const sizeOf = (bytes = 0) =>
  bytes < 1 << 20 ? `${Math.ceil(bytes / 1024)} kB` : `${(bytes / (1 << 20)).toFixed(1).replace('.', ',')} MB`;

interface FileBrowserModel {
  readonly root: string;
  /** Whose files they are, whoever is open. */
  readonly owner: string;
}

/** All that is stored below one folder, such as a patient's. */
export function FileBrowser({ model: { root, owner }, dialog }: DialogProps<FileBrowserModel, void>) {
  const [folder, setFolder] = useState<Awaited<ReturnType<typeof browseFolder>>>();
  const at = folder?.dirname ?? TOP;
  const items = useMemo(
    () => folder?.files.toSorted((one, other) => compare(one.type, other.type) || compare(one.basename, other.basename)) ?? [],
    [folder],
  );
  const [focused, setFocused] = useState<string>();
  const [naming, setNaming] = useState<{ readonly item?: FolderItem; readonly name: string }>();
  const [problem, setProblem] = useState('');
  const rows = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const last = useRef(0);
  const [adding, setAdding] = useState(0);
  const isClosed = useRef(false);
  useEffect(() => {
    isClosed.current = false;
    return () => {
      isClosed.current = true;
    };
  }, []);
  const item = items.find(({ path }) => path === focused);

  /** Shows what was answered, unless something else was asked for meanwhile. Answers whether it worked. */
  const follow = async (asked: ReturnType<typeof browseFolder>): Promise<boolean> => {
    last.current += 1;
    const turn = last.current;
    setProblem('');
    try {
      const answer = await asked;
      if (turn !== last.current) return true;
      // The keys go on from what has come, however the server has named it.
      const added = answer.dirname === folder?.dirname && answer.files.find(({ path }) => !items.some((known) => known.path === path));
      if (added) setFocused(added.path);
      setFolder(answer);
      return true;
    } catch (error) {
      setProblem(((await normalizeError(error)) as Failure).message);
      return false;
    }
  };
  const change = (...wanted: FolderChange) => follow(changeFolder(root, at, wanted));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, as it opens
  useEffect(() => void follow(browseFolder(root, TOP)), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another folder, or after a change, the keys go on from the list
  useEffect(() => {
    const list = [...(rows.current?.querySelectorAll('button') ?? [])];
    (list.find(({ dataset }) => dataset.path === focused) ?? list.find(({ dataset }) => dataset.path) ?? list[0])?.focus();
  }, [items]);

  const stored = ({ path, basename, mime_type = '' }: FolderItem) => ({
    path: `${TOP}${root}/${path.slice(TOP.length)}`,
    name: basename,
    type: mime_type,
  });
  const open = (each: FolderItem) => void (each.type === 'dir' ? follow(browseFolder(root, each.path)) : downloadFile(stored(each)));
  const up = () => void follow(browseFolder(root, at.slice(0, Math.max(at.lastIndexOf('/'), TOP.length))));
  const remove = async (each: FolderItem) => {
    const what = each.type === 'dir' ? 'priečinok' : 'súbor';
    if (await simpleConfirmDialog(`Ste si istý, že chcete zmazať ${what} <b>${escapeHtml(each.basename)}</b>?`))
      await change('delete', { items: [each] });
  };
  const add = async (files: readonly File[]) => {
    setAdding((count) => count + 1);
    const left: [name: string, failure: unknown][] = [];
    for (const file of files) {
      try {
        await uploadFile(file, [root, at.slice(TOP.length)].filter(Boolean).join('/'));
      } catch (error) {
        left.push([file.name, error]);
      }
    }
    setAdding((count) => count - 1);
    if (!isClosed.current) await follow(browseFolder(root, at));
    if (isClosed.current) for (const each of left) await tellFileFailure('pridať', ...each);
    else if (left.length > 0) {
      const why = async (failure: unknown) => ((await normalizeError(failure)) as Failure).message;
      const texts = await Promise.all(left.map(async ([name, failure]) => `${name}: ${await why(failure)}`));
      setProblem(`Nepridané: ${texts.join(', ')}`);
    }
  };
  const giveName = async () => {
    const name = naming?.name.trim();
    if (!name) return;
    if (await (naming?.item ? change('rename', { item: naming.item.path, name }) : change('newfolder', { name }))) setNaming(undefined);
  };

  const actions = [
    { label: 'Nový priečinok', icon: 'create_new_folder', run: () => setNaming({ name: '' }) },
    { label: 'Pridať', icon: 'file_upload', keys: hotkeyMap.addFile, run: () => chooser.current?.click() },
    ...(item
      ? [
          { label: 'Premenovať', icon: 'edit', run: () => setNaming({ item, name: item.basename }) },
          { label: 'Zmazať', icon: 'delete', keys: hotkeyMap.removeFile, run: () => void remove(item) },
        ]
      : []),
    ...(item?.type === 'file'
      ? [{ label: 'Stiahnuť', icon: 'file_download', keys: hotkeyMap.downloadFile, run: () => void downloadFile(stored(item), true) }]
      : []),
  ];
  const onKeyDown = ({ nativeEvent: event }: KeyboardEvent) => {
    const list = [...(rows.current?.querySelectorAll('button') ?? [])];
    const step = matchesKey(hotkeyMap.focusNext, event) ? 1 : matchesKey(hotkeyMap.focusPrev, event) ? -1 : 0;
    const action = actions.find(({ keys }) => keys && matchesKey(keys, event));
    if (!step && !action) return;
    event.preventDefault();
    event.stopPropagation();
    if (step) list.at((list.indexOf(event.target as HTMLButtonElement) + step) % list.length)?.focus();
    else action?.run();
  };

  const footer = (
    <>
      {adding > 0 && <output>Nahrávam…</output>}
      {actions.map(({ label, icon, keys, run }) => (
        <Button key={label} variant="default" title={keys} leftSection={<Icon name={icon} />} onClick={run}>
          {label}
        </Button>
      ))}
      <Button onClick={() => dialog.cancel()}>Zatvoriť</Button>
    </>
  );
  return (
    <Dialog
      dialog={dialog}
      className="file-browser"
      header={`Súbory: ${[owner, at.slice(TOP.length)].filter(Boolean).join(' / ')}`}
      footer={footer}
      onSubmit={() => void giveName()}
      onCancel={() => (naming ? setNaming(undefined) : dialog.cancel())}
    >
      {naming && (
        <TextInput
          label={naming.item ? 'Nový názov' : 'Názov priečinka'}
          autoFocus
          value={naming.name}
          onChange={({ currentTarget }) => setNaming({ ...naming, name: currentTarget.value })}
        />
      )}
      {problem && (
        <p className="problem" role="alert">
          {problem}
        </p>
      )}
      <div ref={rows} className="rows" onKeyDown={onKeyDown}>
        {at !== TOP && (
          <button type="button" onClick={up} onFocus={() => setFocused(undefined)}>
            <Icon name="arrow_upward" />
            <span className="name">Späť</span>
          </button>
        )}
        {items.map((each) => (
          <button
            key={each.path}
            type="button"
            data-path={each.path}
            aria-current={each.path === focused}
            onFocus={() => setFocused(each.path)}
            onDoubleClick={() => open(each)}
            onKeyDown={(event) => matchesKey(hotkeyMap.enter, event.nativeEvent) && open(each)}
          >
            <Icon name={each.type === 'dir' ? 'folder' : 'insert_drive_file'} />
            <span className="name">{each.basename}</span>
            {each.type === 'file' && <span className="soft">{sizeOf(each.file_size)}</span>}
            {each.last_modified && <span className="soft">{formatDate(new Date(each.last_modified * 1000), 'DD.MM.YY HH:mm')}</span>}
          </button>
        ))}
        {folder && items.length === 0 && <p className="soft">Žiadne súbory.</p>}
      </div>
      <input
        ref={chooser}
        type="file"
        hidden
        multiple
        onChange={({ currentTarget }) => {
          const files = [...(currentTarget.files ?? [])];
          currentTarget.value = '';
          void add(files);
        }}
      />
    </Dialog>
  );
}
