// Draws the icon files of each system from the drawings in res/: run "node scripts/icons.mjs" after a change there.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { findBrowser } from '../modules/shell/find-browser.mjs';

const browser = await chromium.launch({ executablePath: findBrowser() });
const page = await browser.newPage();

async function png(drawing, size) {
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${drawing}`);
  return page.screenshot({ omitBackground: true });
}

/** An icon file of one picture: a header of 22 bytes, then the PNG. */
function ico(picture, size) {
  const header = Buffer.alloc(22);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(1, 4);
  header.writeUInt8(size % 256, 6); // 0 stands for 256
  header.writeUInt8(size % 256, 7);
  header.writeUInt16LE(1, 10);
  header.writeUInt16LE(32, 12);
  header.writeUInt32LE(picture.length, 14);
  header.writeUInt32LE(22, 18);
  return Buffer.concat([header, picture]);
}

for (const file of readdirSync('res').filter((name) => name.endsWith('.svg'))) {
  const drawing = readFileSync(`res/${file}`, 'utf8');
  const base = `res/${file.slice(0, -4)}`;
  writeFileSync(`${base}-32.png`, await png(drawing, 32));
  writeFileSync(`${base}-osx-trayHighlight.png`, await png(drawing, 22));
  writeFileSync(`${base}.ico`, ico(await png(drawing, 256), 256));
}
await browser.close();
