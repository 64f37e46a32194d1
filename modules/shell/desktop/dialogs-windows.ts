import { powershell } from '#shell/desktop/powershell';
import type { DialogMaker, System } from '#shell/desktop/system';
import type { FileFilter } from '#shell/types';

// An owner that lies above all windows brings the dialog in front of the browser, which has the focus.
const FORMS = `Add-Type -AssemblyName 'System.Windows.Forms', 'System.Drawing'
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }`;

// The system's message box has fixed buttons only.
const MESSAGE = `${FORMS}
$answer = $request.cancel
$form = New-Object Windows.Forms.Form -Property @{ Text = $request.title; TopMost = $true; StartPosition = 'CenterScreen'
  FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'
  Font = [Drawing.SystemFonts]::MessageBoxFont }
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true; WrapContents = $false
  Padding = New-Object Windows.Forms.Padding 12 }
$text = New-Object Windows.Forms.Label -Property @{ Text = $request.text; AutoSize = $true; UseMnemonic = $false
  MaximumSize = New-Object Drawing.Size 520, 0; Margin = New-Object Windows.Forms.Padding 3, 3, 3, 15 }
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; WrapContents = $false; Anchor = 'Right' }
for ($i = 0; $i -lt $request.buttons.Count; $i++) {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $request.buttons[$i]; Tag = $i; AutoSize = $true; UseMnemonic = $false }
  $button.Add_Click({ $script:answer = $this.Tag; $form.Close() })
  $buttons.Controls.Add($button)
}
$form.AcceptButton = $buttons.Controls[0]
$form.CancelButton = $buttons.Controls[$request.cancel]
$rows.Controls.AddRange(@($text, $buttons))
$form.Controls.Add($rows)
$form.Add_Shown({ $form.Activate() })
[void]$form.ShowDialog()`;

const OPEN = `${FORMS}
if ($request.what -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $request.title; SelectedPath = $request.folder }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = @($dialog.SelectedPath) }
} else {
  $dialog = New-Object Windows.Forms.OpenFileDialog -Property @{ Title = $request.title; InitialDirectory = $request.folder
    Filter = $request.filter; Multiselect = $request.what -eq 'files' }
  if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = @($dialog.FileNames) }
}`;

const SAVE = `${FORMS}
$dialog = New-Object Windows.Forms.SaveFileDialog -Property @{ Title = $request.title; InitialDirectory = $request.folder
  FileName = $request.file; Filter = $request.filter }
if ($dialog.ShowDialog($owner) -eq 'OK') { $answer = $dialog.FileName }`;

const filterText = (filters: readonly FileFilter[] = []) =>
  filters.map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(';')}`).join('|');

/** The system's dialogs through its own script program. */
export function createWindowsDialogs(system: System): DialogMaker {
  return {
    message: (box) => powershell<number>(system, MESSAGE, box),
    open: ({ title, what, startIn = '', filters }) =>
      powershell<string[] | null>(system, OPEN, { title, what, folder: startIn, filter: filterText(filters) }),
    save: ({ title, startAt = '', filters }) => {
      const [, folder, file] = /^(?:(.*)[\\/])?(.*)$/s.exec(startAt) ?? [];
      return powershell<string | null>(system, SAVE, { title, folder: folder ?? '', file, filter: filterText(filters) });
    },
  };
}
