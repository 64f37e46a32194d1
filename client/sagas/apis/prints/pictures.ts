import type { IdentityInfo } from 'shared/md';
import type { PrintPictures } from 'shared/print';
import { apiS, path } from '#services/endpoints';

type Options = Readonly<Record<string, unknown>>;

/** The settings that ask for a picture of the practice. */
export const PICTURES: Readonly<Record<string, keyof PrintPictures>> = { tlacSign: 'stamp', tlacLogo: 'logo' };

/** An address that holds the picture, so that it is there as soon as the form is. */
async function read(file: string): Promise<string> {
  const picture = await apiS.download(path`attachments/download/${file}`);
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(picture);
  });
}

/** The pictures that the user wants on a form, as far as who has written the entry has any. */
export async function picturesFor(options: Options, identity: IdentityInfo | undefined): Promise<PrintPictures> {
  const wanted = Object.entries(PICTURES).flatMap(([option, name]) => {
    const file = ['1', 'x'].includes(String(options[option])) && identity?.[name];
    return file ? [[name, file] as const] : [];
  });
  return Object.fromEntries(await Promise.all(wanted.map(async ([name, file]) => [name, await read(file)] as const)));
}
