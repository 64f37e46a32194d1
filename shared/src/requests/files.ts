import type { Nothing } from '../requests.ts';

// Files of patients and of the practice. A folder or a file is one part of the path, its slashes encoded.

/** A file of the data server. */
export interface StoredFile {
  /** Its address, "md://" and where it lies. */
  readonly path: string;
  /** The address of a small picture of it. */
  readonly thumb?: string | null;
  readonly name?: string;
  readonly type?: string;
  readonly size?: number;
}

/** The same as the server finds it. */
export interface FileRecord extends Required<StoredFile> {
  /** When it was last written, in milliseconds. */
  readonly modified: number;
}

export interface FolderItem {
  readonly type: 'dir' | 'file';
  /** Its address below the folder that is browsed. */
  readonly path: string;
  readonly basename: string;
  readonly mime_type?: string;
  readonly file_size?: number;
  /** In seconds. */
  readonly last_modified?: number;
}

export interface Folder {
  readonly dirname: string;
  readonly files: readonly FolderItem[];
}

export interface FileRequests {
  /** With those of the folders in it, down to the depth. */
  'GET attachments/list/:folder': { asks: { readonly depth: number }; answers: readonly FileRecord[] };
  'GET attachments/info/:folder': { asks: Nothing; answers: { readonly count: number; readonly lastFile: string | null } };
  'GET attachments/rename/:path/:name': { asks: Nothing; answers: FileRecord };
  'DELETE attachments/remove/:path': { asks: Nothing; answers: Nothing };
  'GET attachments/manager/:folder': {
    asks: { readonly q: 'index'; readonly adapter: 'md'; readonly path: string };
    answers: Folder;
  };
}
