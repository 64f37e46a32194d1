import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Host } from '#host';
import { powershell } from '#shell/desktop/powershell';
import { computer, mustRun, type System } from '#shell/desktop/system';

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

/** Whose downloaded programs are started here. Only Windows can tell, and where nobody is set, none is. */
export function trustedPublisher({ config }: Pick<Host, 'config'>, { platform }: System): string | undefined {
  const publisher = config.get('publisher');
  return platform === 'win32' && typeof publisher === 'string' && publisher ? publisher : undefined;
}

/** Whether a downloaded program is unchanged from the publisher that is set. */
export async function verifyProgram(host: Pick<Host, 'config'>, file: string, system = computer): Promise<boolean> {
  const publisher = trustedPublisher(host, system);
  return publisher !== undefined && (await powershell<string | null>(system, SIGNER, { file })) === publisher;
}
