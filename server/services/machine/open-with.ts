import { resolve } from 'node:path';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { execFileGui } from '../../lib/process-gateway';

const TAG = 'files';

/** Shows a dialog in which the user picks an application, and prints where it is. */
const CHOOSE_APPLICATION = [
  ...['-e', 'tell me to activate'],
  ...['-e', 'POSIX path of (choose application as alias)'],
];

/** What a cancelled dialog reports. */
const USER_CANCELLED = '-128';

/**
 * Lets the user open a file in an application of their choice; on Linux it opens in the default one. Returns at
 * once and never fails. The absolute path is an argument of its own, so no file name can pass for an option.
 */
export function openWithApp(filePath: string, platform: NodeJS.Platform = process.platform): void {
  const path = resolve(filePath);
  if (platform === 'win32') start('C:\\Windows\\System32\\OpenWith.exe', [path]);
  else if (platform === 'darwin') chooseAndOpen(path);
  else start('xdg-open', [path]);
}

function chooseAndOpen(path: string): void {
  debugLog(TAG, 'open: showing Choose Application dialog');
  execFileGui('osascript', CHOOSE_APPLICATION, (error, stdout, stderr) => {
    const application = stdout.trim();
    if (error && stderr.includes(USER_CANCELLED)) {
      debugLog(TAG, 'open: Choose Application cancelled by user');
    } else if (error) {
      debugError(TAG, `open chooser error: ${error.message} stderr: ${stderr}`);
    } else if (application === '') {
      debugLog(TAG, 'open: Choose Application returned no application');
    } else {
      start('open', ['-a', application, path]);
    }
  });
}

function start(program: string, args: string[]): void {
  debugLog(TAG, `open execFile: ${[program, ...args].join(' ')}`);
  // The application may run on behind this for hours; what it prints must never be a reason to end it.
  execFileGui(program, args, { maxBuffer: Number.POSITIVE_INFINITY }, (error, _stdout, stderr) => {
    if (error) debugError(TAG, `open error: ${error.message}`);
    if (stderr) debugError(TAG, `open stderr: ${stderr}`);
  });
}
