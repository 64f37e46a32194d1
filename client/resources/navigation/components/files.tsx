/*
 * Draws a set of files as a row of buttons, with a footer of what can be done with the marked one.
 * The state holds a wished position, at; rendering clamps it to current and builds from that the
 * list of actions which footer and keys share. New files come by the chooser or by a drop, and
 * while the panel stands both ways go through take to addFiles. The set is a property: adding,
 * moving and removing are left to the calls of file-set.
 */
import './files.css';
import { type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useSelector } from 'react-redux';
import { escapeHtml } from 'shared/escape-html';
import { matchesKey } from 'shared/keys';
import type { StoredFile } from 'shared/requests/files';
import hotkeyMap from '#configs/hotkeyMap';
import { openPrompt, simpleConfirmDialog } from '#libs/dialogs';
import { addFiles, addingHere, mostFiles, moveFile, removeFile, takesFiles } from '#libs/file-set';
import { contentOfFile, downloadFile, kindOfFile, nameOfFile } from '#libs/files';
import { type FileSet, selToolboxContext } from '#reducers/toolbox';
import { Icon } from '#resources/components/icon.tsx';

const ICONS = { image: 'image', pdf: 'picture_as_pdf', audio: 'audiotrack', video: 'videocam' } as const;

/** A picture of the file once it is in view: there may be hundreds, of megabytes each. What has none has the sign of its kind. */
function Picture({ file }: { readonly file: StoredFile }) {
  const kind = kindOfFile(file);
  const source = file.thumb || (kind === 'image' ? file.path : undefined);
  const [url, setUrl] = useState<string>();
  const place = useRef<HTMLElement>(null);
  const [isSeen, setSeen] = useState(false);
  // The icon stands there until url is set, so it is what gets observed. isSeen never goes back to
  // false: scrolling away doesn't drop the picture.
  useEffect(() => {
    const observer = new IntersectionObserver((changes) => changes.some(({ isIntersecting }) => isIntersecting) && setSeen(true));
    if (place.current) observer.observe(place.current);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    if (!source || !isSeen) return undefined;
    let made: string | undefined;
    let isShown = true;
    contentOfFile(source).then(
      (content) => {
        // When the cleanup ran before the content came, no URL is made, as nobody would revoke it.
        if (!isShown) return;
        made = URL.createObjectURL(content);
        setUrl(made);
      },
      (error) => console.error('the picture of a file did not come', error),
    );
    return () => {
      isShown = false;
      // Without this the img would keep a revoked URL while the next source loads.
      setUrl(undefined);
      if (made) URL.revokeObjectURL(made);
    };
  }, [source, isSeen]);
  return url ? <img src={url} alt="" draggable={false} /> : <Icon ref={place} name={kind ? ICONS[kind] : 'attach_file'} />;
}

interface FileAction {
  readonly label: string;
  readonly icon: string;
  readonly keys: string;
  readonly run: () => void;
}

/** The files of a field of the entry, or of a folder, with what can be done with the one that has the focus. */
export function Files({ set }: { readonly set: FileSet }) {
  const { files = [] } = set;
  const isOfEntry = useSelector(selToolboxContext) === 'editor-multi';
  const [at, setAt] = useState(0);
  const [isOver, setOver] = useState(false);
  const [working, setWorking] = useState(0);
  const list = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  // Carries the file to replace from choose to the input's onChange, whose event knows nothing of
  // it; undefined means adding.
  const replaced = useRef<StoredFile>(undefined);

  const hasRoom = takesFiles(set) && files.length < mostFiles(set);
  // Index of the last button in the list. Three files with room give 3, the button for adding;
  // three in a full set give 2; an empty list without room gives -1, which the next line lifts to
  // 0. On the button for adding, file is undefined.
  const last = files.length - (hasRoom ? 0 : 1);
  const current = Math.max(0, Math.min(at, last));
  const file = files[current];

  // The index counts the buttons inside the list, the files first and the one for adding behind
  // them; the footer lies outside it. Focus is set here directly, since the effect below stays
  // quiet when current doesn't change.
  const focus = (index: number) => {
    setAt(index);
    list.current?.querySelectorAll('button')[index]?.focus();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever deletes, replaces or moves a file goes on with the keys from there
  useEffect(() => list.current?.querySelectorAll('button')[current]?.focus(), [files.length, current, file?.path]);

  const take = async (given: readonly File[], inPlaceOf?: StoredFile) => {
    if (given.length === 0) return;
    // Who wants one more may have another one marked.
    if (inPlaceOf && mostFiles(set) > 1) {
      const body = `Chcete súbor <b>${escapeHtml(nameOfFile(inPlaceOf))}</b> nahradiť novým?`;
      if ((await openPrompt({ header: 'Otázka', body, focusCancel: true })).wasCancelled) return;
    }
    setWorking((count) => count + 1);
    await addFiles(given, inPlaceOf);
    setWorking((count) => count - 1);
    // Larger than any index, so the clamp brings it to the end: with 2 of 5 files, 5 becomes 2,
    // the button for adding; in a full set it becomes 4, the last file.
    if (!inPlaceOf) setAt(mostFiles(set)); // the same key adds the next one
  };
  const choose = (inPlaceOf?: StoredFile) => {
    replaced.current = inPlaceOf;
    const { current: input } = chooser;
    // Must be taken before the dialog opens: the listener uses it later, when another patient may
    // be there.
    const add = addingHere();
    // A call may open the next patient while the system's dialog is open. The panel is gone then, and hears nothing of what is chosen.
    input?.addEventListener('change', () => !input.isConnected && void add([...(input.files ?? [])], inPlaceOf), { once: true });
    input?.click();
  };
  const remove = async (it: StoredFile) => {
    if (await simpleConfirmDialog(`Ste si istý, že chcete zmazať súbor <b>${escapeHtml(nameOfFile(it))}</b>?`)) removeFile(it);
    // Also after a refusal, because the question took the focus away. After a deletion the next
    // file moves up to this index.
    focus(current);
  };
  const move = (it: StoredFile, by: 1 | -1) => {
    moveFile(it, by);
    // Goes round: from the first of 3 to the left, (0 - 1 + 3) % 3 = 2. Without the added length
    // the remainder would be -1.
    setAt((current + by + files.length) % files.length);
  };

  // The footer and onKeyDown both read this list, so a key works just where its button is shown.
  // Nahrať and Pridať share one key but exclude each other.
  const actions: FileAction[] = [];
  if (takesFiles(set))
    actions.push(
      file
        ? { label: 'Nahrať', icon: 'file_upload', keys: hotkeyMap.addFile, run: () => choose(file) }
        : { label: 'Pridať', icon: 'add', keys: hotkeyMap.addFile, run: () => choose() },
    );
  if (file && !set.config?.readonly) {
    actions.push({ label: 'Zmazať', icon: 'delete', keys: hotkeyMap.removeFile, run: () => void remove(file) });
    if (isOfEntry && files.length > 1)
      actions.push(
        { label: 'Posun vľavo', icon: 'keyboard_arrow_left', keys: hotkeyMap.moveFileLeft, run: () => move(file, -1) },
        { label: 'Posun vpravo', icon: 'keyboard_arrow_right', keys: hotkeyMap.moveFileRight, run: () => move(file, 1) },
      );
  }
  if (file) {
    actions.push({
      label: 'Stiahnuť',
      icon: 'file_download',
      keys: hotkeyMap.downloadFile,
      run: () => void downloadFile(file, true),
    });
    if (kindOfFile(file))
      actions.push({ label: 'Zobraziť', icon: 'zoom_in', keys: hotkeyMap.openFile, run: () => void downloadFile(file) });
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const { nativeEvent } = event;
    const step = matchesKey(hotkeyMap.arrowRight, nativeEvent) ? 1 : matchesKey(hotkeyMap.arrowLeft, nativeEvent) ? -1 : 0;
    const action = actions.find(({ keys }) => matchesKey(keys, nativeEvent));
    if (!step && !action) return;
    event.preventDefault();
    event.stopPropagation();
    // There are last + 1 buttons, and the arrows go round: with last = 3, right from 3 gives 8 % 4
    // = 0 and left from 0 gives 3 % 4 = 3.
    if (step) focus((current + step + last + 1) % (last + 1));
    else action?.run();
  };
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    setOver(false);
    // The drop may hit the picture or the name inside a button, so the index is looked up
    // outwards. Between the files, or on the button for adding, files.length gives no file and
    // take adds.
    const index = Number((event.target as Element).closest<HTMLElement>('[data-index]')?.dataset.index ?? files.length);
    void take([...event.dataTransfer.files], files[index]);
  };
  const dropping = takesFiles(set) && {
    onDragOver: (event: DragEvent) => {
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop,
  };

  return (
    <>
      <div ref={list} className={isOver ? 'files over' : 'files'} onKeyDown={onKeyDown} {...dropping}>
        {files.map((each, index) => (
          <button
            key={each.path}
            type="button"
            data-index={index}
            tabIndex={index === current ? 0 : -1}
            aria-current={index === current}
            title={nameOfFile(each)}
            onFocus={() => setAt(index)}
            onDoubleClick={() => void downloadFile(each)}
          >
            <Picture file={each} />
            <span>{nameOfFile(each)}</span>
          </button>
        ))}
        {hasRoom && (
          <button
            type="button"
            className="place"
            tabIndex={current === files.length ? 0 : -1}
            aria-current={current === files.length}
            onFocus={() => setAt(files.length)}
            onClick={() => choose()}
          >
            <Icon name="add" />
            <span>Pridať alebo sem pustiť</span>
          </button>
        )}
        {files.length === 0 && !hasRoom && <p className="soft">Žiadne súbory.</p>}
      </div>
      <footer>
        {actions.map(({ label, icon, keys, run }) => (
          <button key={label} type="button" title={keys} onClick={run}>
            <Icon name={icon} />
            {label}
          </button>
        ))}
        {working > 0 && <output>Nahrávam…</output>}
      </footer>
      <input
        ref={chooser}
        type="file"
        hidden
        multiple={mostFiles(set) > 1}
        onChange={({ currentTarget }) => {
          // Copied first, since emptying the value empties the list too. It is emptied so that
          // choosing the same file again counts as a change.
          const given = [...(currentTarget.files ?? [])];
          currentTarget.value = '';
          void take(given, replaced.current);
        }}
      />
    </>
  );
}
