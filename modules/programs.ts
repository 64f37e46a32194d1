import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Host } from '#host';
import { powershell } from '#shell/desktop/powershell';
import { computer, mustRun } from '#shell/desktop/system';

/** An argument as Windows programs take their command line apart. */
const quoted = (argument: string) =>
  `"${argument.replace(/(\\*)("|$)/g, (_, slashes: string, end) => slashes.repeat(2) + (end && '\\"'))}"`;

// Whoever refuses the system's question makes it fail.
const START = `$start = New-Object Diagnostics.ProcessStartInfo $request.file, $request.line
$start.Verb = 'runas'
$process = [Diagnostics.Process]::Start($start)
if ($request.wait) { $process.WaitForExit() }`;

/**
 * Starts a program of Windows with administrator rights, which the system asks the user for. Answers when it has started, or with
 * `wait` when it has ended; fails when it didn't start.
 */
export async function runElevated(
  { applicationFolder }: Pick<Host, 'applicationFolder'>,
  file: string,
  args: readonly string[],
  { wait }: { readonly wait: boolean },
  system = computer,
): Promise<void> {
  const elevate = join(applicationFolder, 'elevate.exe');
  if (existsSync(elevate)) await mustRun(system, elevate, [...(wait ? ['-wait'] : []), file, ...args]);
  else await powershell(system, START, { file, line: args.map(quoted).join(' '), wait });
}

const SIGNER = `$signature = Get-AuthenticodeSignature -LiteralPath $request.file
if ($signature.Status -eq 'Valid') { $answer = $signature.SignerCertificate.GetNameInfo('SimpleName', $false) }`;

/** Whether a downloaded program is unchanged from the publisher that is set. Only Windows can tell; without a publisher nothing is. */
export async function verifyProgram({ config }: Pick<Host, 'config'>, file: string, system = computer): Promise<boolean> {
  const publisher = config.get('publisher');
  if (system.platform !== 'win32' || typeof publisher !== 'string' || !publisher) return false;
  return (await powershell<string | null>(system, SIGNER, { file })) === publisher;
}
