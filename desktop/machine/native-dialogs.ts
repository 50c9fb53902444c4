import type { ExecFileOptions } from 'node:child_process';
import { delimiter, join } from 'node:path';
import { isProgram } from '../../server/lib/is-program';
import { execFileAsync } from '../../server/lib/process-gateway';
import { pickFolder as pickFolderOnWindows } from '../../server/services/machine/native-pickers';

/** Values reach the scripts as arguments or through the environment, never as part of their text. */
// A dialog of a program that is not in front opens behind the window.
const MAC_PICK_FOLDER = `tell me to activate
POSIX path of (choose folder)`;
// The name "folder" would mean something to Apple's own additions.
const MAC_SAVE = `on run {startPath, fileName}
  tell me to activate
  return POSIX path of (choose file name default location (POSIX file startPath) default name fileName)
end run`;
const MAC_MESSAGE = `on run {heading, body}
  tell me to activate
  display dialog body with title heading buttons {"OK"} default button 1 with icon stop
end run`;

/** Why there is an owner is told in `pick-folder.ps1`. */
const WINDOWS_OWNER = `
  Add-Type -AssemblyName System.Windows.Forms
  $owner = New-Object System.Windows.Forms.Form -Property @{
    TopMost = $true; ShowInTaskbar = $false; Opacity = 0; StartPosition = 'CenterScreen'
  }
  $owner.Show()
  $owner.Activate()`;
const WINDOWS_SAVE = `${WINDOWS_OWNER}
  [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
  $dialog = New-Object System.Windows.Forms.SaveFileDialog
  $dialog.InitialDirectory = $env:CVO_FOLDER
  $dialog.FileName = $env:CVO_NAME
  $dialog.Filter = 'Zip|*.zip'
  if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileName }`;
const WINDOWS_MESSAGE = `${WINDOWS_OWNER}
  [void][System.Windows.Forms.MessageBox]::Show($owner, $env:CVO_TEXT, $env:CVO_TITLE, 'OK', 'Error')`;
/** Should the message stay hidden all the same, nobody could end it, and the program would wait for ever. */
const MESSAGE_TIMEOUT_MS = 120_000;

/** Linux has no dialogs of its own; which of these there is depends on the desktop. */
const LINUX_DIALOGS = ['zenity', 'kdialog'] as const;

/** False on a Linux without dialogs: the page then offers its own folder list. */
export function canPickFolder(): boolean {
  return process.platform !== 'linux' || linuxDialog() !== undefined;
}

/** The folder that the user chose, or null when they cancelled. */
export async function pickFolder(): Promise<string | null> {
  if (process.platform === 'win32') return pickFolderOnWindows();
  if (process.platform === 'darwin') return withoutSlash(await ask('osascript', ['-e', MAC_PICK_FOLDER]));
  const folder =
    linuxDialog() === 'zenity'
      ? await ask('zenity', ['--file-selection', '--directory', '--title=Choose a folder'])
      : await ask('kdialog', ['--getexistingdirectory', process.env.HOME ?? '/']);
  return withoutSlash(folder);
}

/** Where the user wants the file. Without any dialog it is the proposed place. */
export async function chooseSavePath(folder: string, fileName: string): Promise<string | null> {
  const proposed = join(folder, fileName);
  if (process.platform === 'win32') {
    return askWindows(WINDOWS_SAVE, { CVO_FOLDER: folder, CVO_NAME: fileName });
  }
  if (process.platform === 'darwin') return ask('osascript', ['-e', MAC_SAVE, folder, fileName]);
  const dialog = linuxDialog();
  if (dialog === 'zenity') {
    return ask('zenity', ['--file-selection', '--save', '--confirm-overwrite', `--filename=${proposed}`]);
  }
  return dialog === 'kdialog' ? ask('kdialog', ['--getsavefilename', proposed]) : proposed;
}

/** Shows a message until the user has confirmed it. Where there is no dialog, nothing appears. */
export async function showMessage(title: string, text: string): Promise<void> {
  if (process.platform === 'win32') {
    await askWindows(WINDOWS_MESSAGE, { CVO_TITLE: title, CVO_TEXT: text }, MESSAGE_TIMEOUT_MS);
  } else if (process.platform === 'darwin') {
    await ask('osascript', ['-e', MAC_MESSAGE, title, text]);
  } else if (linuxDialog() === 'zenity') {
    await ask('zenity', ['--error', '--no-markup', `--title=${title}`, `--text=${text}`]);
  } else if (linuxDialog() === 'kdialog') {
    await ask('kdialog', ['--title', title, '--error', text]);
  }
}

function askWindows(script: string, values: NodeJS.ProcessEnv, timeout?: number): Promise<string | null> {
  const options = { env: { ...process.env, ...values }, timeout };
  return ask('powershell', ['-NoProfile', '-STA', '-Command', script], options);
}

/** What the dialog printed; null when it was cancelled or could not be shown. */
async function ask(program: string, args: string[], options: ExecFileOptions = {}): Promise<string | null> {
  try {
    const { stdout } = await execFileAsync(program, args, { ...options, encoding: 'utf8' });
    return stdout.replace(/\r?\n$/, '') || null;
  } catch {
    return null;
  }
}

function linuxDialog() {
  const folders = (process.env.PATH ?? '').split(delimiter).filter((folder) => folder !== '');
  return LINUX_DIALOGS.find((program) => folders.some((folder) => isProgram(join(folder, program))));
}

function withoutSlash(path: string | null): string | null {
  return path && path.length > 1 ? path.replace(/\/$/, '') : path;
}
