import './file-chooser.css';
import { type DragEvent, useState } from 'react';

interface FileChooserProps {
  readonly label: string;
  /** Tells that files can be dropped here, too. */
  readonly hint?: string;
  readonly hasFocus?: boolean;
  readonly file: File | null;
  readonly onChoose: (file: File) => void;
}

/** Takes one file, chosen or dropped. */
export function FileChooser({ label, hint, hasFocus, file, onChoose }: FileChooserProps) {
  const [isOver, setIsOver] = useState(false);
  const take = (files: FileList | null) => {
    const [chosen] = files ?? [];
    if (chosen) onChoose(chosen);
  };
  const onDrag = (isInside: boolean) => (event: DragEvent) => {
    event.preventDefault();
    setIsOver(isInside);
  };
  return (
    <div
      className={`file-chooser ${isOver ? 'over' : ''}`}
      onDragOver={onDrag(true)}
      onDragLeave={onDrag(false)}
      onDrop={(event) => {
        onDrag(false)(event);
        take(event.dataTransfer.files);
      }}
    >
      {hint && <p className="soft">{hint}</p>}
      <label>
        {label}{' '}
        <input
          type="file"
          data-focus={hasFocus || undefined}
          onChange={({ target }) => {
            take(target.files);
            target.value = ''; // the same file can be chosen again
          }}
        />
      </label>
      {file && <b className="chosen">{file.name}</b>}
    </div>
  );
}
