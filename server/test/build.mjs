import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildOutdated } from '../../scripts/build.mjs';

/** Tests run the built server: it starts in half the time of its sources. Its practices are copies of one, which whoever comes first begins. */
export default async () => {
  await buildOutdated(['server']);
  if (process.env.VESK_TEST_BEGUN) return undefined; // by another project of this run
  const folder = mkdtempSync(join(tmpdir(), 'vesk-begun-'));
  process.env.VESK_TEST_BEGUN = folder;
  return () => rmSync(folder, { recursive: true, force: true });
};
