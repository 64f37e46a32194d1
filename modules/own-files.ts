import { realpathSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { powershell } from '#shell/desktop/powershell';
import { computer } from '#shell/desktop/system';

const STICKY = 0o1000;
const WRITABLE_BY_OTHERS = 0o022;

/** Whoever may change a folder above a file may put another one in its place, unless the folder guards each owner's files. */
function isOwnPath(path: string): boolean {
  const mine = (part: string) => [0, process.getuid?.()].includes(statSync(part).uid);
  const closed = (part: string) => (statSync(part).mode & WRITABLE_BY_OTHERS) === 0;
  for (let above = dirname(path), part = path; part !== above; part = above, above = dirname(above)) {
    if (!mine(part) || !(closed(above) || statSync(above).mode & STICKY)) return false;
  }
  return closed(path);
}

// Administrators, the system and the installer of its own files may always write.
const ACCESS_LISTS = `$trusted = [Security.Principal.WindowsIdentity]::GetCurrent().User.Value, 'S-1-5-32-544', 'S-1-5-18',
  'S-1-5-80-956008885-3418522649-1831038044-1853292631-2271478464'
$writing = [Security.AccessControl.FileSystemRights]'Write, Delete, DeleteSubdirectoriesAndFiles, ChangePermissions, TakeOwnership'
$sid = [Security.Principal.SecurityIdentifier]
$answer = $true
foreach ($path in $request) {
  $list = Get-Acl -LiteralPath $path
  $others = $list.GetAccessRules($true, $true, $sid) | Where-Object {
    $_.AccessControlType -eq 'Allow' -and $_.IdentityReference.Value -notin $trusted -and ($_.FileSystemRights -band $writing) }
  if ($others -or $list.GetOwner($sid).Value -notin $trusted) { $answer = $false }
}`;

/** Whether files and folders belong to the user or an administrator, and nobody else could have changed them. */
export async function areOwnFiles(...paths: readonly string[]): Promise<boolean> {
  const real = paths.map((path) => realpathSync(path));
  if (process.platform !== 'win32') return real.every(isOwnPath);
  return powershell<boolean>(computer, ACCESS_LISTS, real);
}
