/** The file of an icon for this system, relative to the application folder. */
export function getIcon(baseName: string, platform: NodeJS.Platform = process.platform): string {
  if (platform === 'darwin') return `res/${baseName}-osx-trayHighlight.png`;
  return `res/${baseName}${platform === 'win32' ? '.ico' : '-32.png'}`;
}

const DOWNLOADS: Partial<Record<NodeJS.Platform, string>> = { win32: 'w', darwin: 'm' };

/** Where the maker's site has a program for this system. */
export const getDownloadLink = (site: string, keyword: string, platform: NodeJS.Platform = process.platform): string =>
  `${site}/${DOWNLOADS[platform] ?? 'l'}/${encodeURIComponent(keyword)}`;
