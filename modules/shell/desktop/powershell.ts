import type { RunOptions } from '#run-program';
import { mustRun, type System } from '#shell/desktop/system';

/** Windows' own folder; its programs are started by their full path, so that no file beside the host takes their place. */
export const windowsFolder = ({ environment }: System): string => environment.SystemRoot ?? 'C:\\Windows';

/**
 * Runs a script of ours. The request reaches it as `$request`, apart from the script's text, so nothing in it can become
 * a command; what the script leaves in `$answer` comes back as plain data, whatever code page the console has.
 */
export async function powershell<T = unknown>(
  system: System,
  script: string,
  request: unknown = null,
  options: Pick<RunOptions, 'input' | 'onLine'> = {},
): Promise<T> {
  const whole = `$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'; $answer = $null
$request = ConvertFrom-Json $env:VESK_REQUEST
${script}
[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes((ConvertTo-Json -Compress -Depth 5 -InputObject @{ answer = $answer })))`;
  const output = await mustRun(
    system,
    `${windowsFolder(system)}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`,
    [
      ...['-NoProfile', '-NonInteractive', '-STA', '-ExecutionPolicy', 'Bypass', '-InputFormat', 'None', '-OutputFormat', 'Text'],
      ...['-EncodedCommand', Buffer.from(whole, 'utf16le').toString('base64')],
    ],
    { ...options, environment: { VESK_REQUEST: JSON.stringify(request) } },
  );
  const last = output.trim().split('\n').at(-1) ?? '';
  return (JSON.parse(Buffer.from(last, 'base64').toString('utf8')) as { answer: T }).answer;
}
