// Draws the program's icon files for each system from its logo: run "node scripts/icons.mjs" after a change there.
import { readFileSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { findBrowser } from '../modules/shell/find-browser.mjs';

const browser = await chromium.launch({ executablePath: findBrowser() });
const page = await browser.newPage();

const logo = readFileSync('shared/src/logo.svg', 'utf8');

async function png(size) {
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>body { margin: 0 } svg { display: block; width: 100vw; height: 100vh }</style>${logo}`);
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

writeFileSync('res/vesk-32.png', await png(32));
writeFileSync('res/vesk-osx-trayHighlight.png', await png(22));
writeFileSync('res/vesk.ico', ico(await png(256), 256));
await browser.close();
