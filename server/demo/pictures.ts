import { escapeHtml } from 'shared/escape-html';
import type { IdentityInfo } from 'shared/md';
import type { Practice } from '#practice';

/** The files among the practice's own that hold the pictures of an identity. */
export const picturesOf = ({ code, pzs }: IdentityInfo) => ({ stamp: `peciatka-${code}-${pzs.code}.svg`, logo: `logo-${pzs.code}.svg` });

const svg = (width: number, height: number, content: string) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" font-family="Arial, sans-serif">${content}</svg>`,
  );

/** As if scanned: what a doctor's stamp says, in its frame. */
function stampOf({ code, name, pzs }: IdentityInfo): Buffer {
  const lines = [
    pzs.name,
    [pzs.street, [pzs.zip, pzs.city].filter(Boolean).join(' ')].filter(Boolean).join(', '),
    name,
    `${code}  ${pzs.code}`,
  ];
  const text = lines.map((line, index) => `<text x="150" y="${28 + 24 * index}">${escapeHtml(line)}</text>`).join('');
  return svg(
    300,
    116,
    `<rect x="2" y="2" width="296" height="112" rx="6" fill="none" stroke="#234" stroke-width="2"/>
    <g fill="#234" font-size="15" text-anchor="middle">${text}</g>`,
  );
}

const logoOf = ({ pzs }: IdentityInfo): Buffer =>
  svg(
    120,
    120,
    `<path d="M60 8C30 30 18 58 60 92 102 58 90 30 60 8ZM60 40v74" fill="none" stroke="#234" stroke-width="6"/><title>${escapeHtml(pzs.name)}</title>`,
  );

/** Stores the stamps and logos of the demo practice. */
export async function writePictures({ accounts, attachments }: Practice): Promise<void> {
  const contents = new Map(
    accounts.allIdentities().flatMap(({ info }) => {
      const { stamp, logo } = picturesOf(info);
      return info.stamp === stamp ? [[stamp, stampOf(info)] as const, [logo, logoOf(info)] as const] : [];
    }),
  );
  for (const [name, content] of contents) await attachments.store('', { name, content });
}
