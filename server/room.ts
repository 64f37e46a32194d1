import { statfsSync } from 'node:fs';

/** Bytes that files and backups leave free on the disk: visits of many months take less. */
const FOR_RECORDS = 200_000_000;

/** The error of a disk that is too full to take anything, when fewer bytes than these are free where the folder is. */
export function lackOfRoom(folder: string, bytes: number): Error | undefined {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize > bytes ? undefined : Object.assign(new Error('no space left on the disk'), { code: 'ENOSPC' });
}

/** For who is about to write a file of so many bytes: fails when visits would have no room beside it. */
export function leaveRoom(folder: string, bytes: number): void {
  const refusal = lackOfRoom(folder, FOR_RECORDS + bytes);
  if (refusal) throw refusal;
}
