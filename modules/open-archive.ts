// The command with which the support opens the archives that users send: node dist/modules/open-archive.js FILE FOLDER
import { homedir } from 'node:os';
import { basename } from 'node:path';
import { parseArgs } from 'node:util';
import { userDataFolder } from 'shared/user-data';
import { openConfig } from '#config';
import { decryptFromTar } from '#support/archive';

const HELP = `Usage: ${basename(process.argv[1] ?? '')} <file> <target>

Options:
  -p, --password  password to use for decryption [text]
  -h              show help`;

async function main(): Promise<void> {
  const { values, positionals } = parseArgs({
    options: { password: { type: 'string', short: 'p' }, h: { type: 'boolean', short: 'h' } },
    allowPositionals: true,
  });
  if (values.h) return console.log(HELP);
  const [file, outDir, ...more] = positionals;
  if (!file || !outDir || more.length > 0) throw new Error(HELP);
  const { platform, env } = process;
  const password = values.password || openConfig(userDataFolder({ platform, env, home: homedir() })).get('archivePassword');
  if (!password) throw new Error('The password is missing: name it with -p, or set "archivePassword".');
  await decryptFromTar({ file, outDir, password: String(password) });
}

main().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
