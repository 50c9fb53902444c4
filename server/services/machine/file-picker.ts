import { LIBRARY_EXTENSIONS } from '../../../common/library/media-types';
import { execFileConsole, execFileGui, type ProcessCallback } from '../../lib/process-gateway';
import { programFile } from '../../lib/program-dir';

const OPTIONS = {
  encoding: 'utf8',
  timeout: 120_000,
  // A long list of long paths: beyond its limit the picker would count as failed.
  maxBuffer: 64 * 1024 * 1024,
} as const;

const TITLE = 'Select files to import';

/** What the library lists: all pictures would bring in the iPhone's own format, which never shows. */
const MAC_TYPES = [
  ...['public.jpeg', 'public.png', 'org.webmproject.webp', 'public.tiff', 'com.microsoft.bmp'],
  ...['public.camera-raw-image', 'public.movie'],
]
  .map((type) => `"${type}"`)
  .join(', ');
const MAC_SCRIPT = `
tell me to activate
set chosenFiles to choose file with prompt "${TITLE}" of type {${MAC_TYPES}} ¬
  with multiple selections allowed
set paths to ""
repeat with chosenFile in chosenFiles
  set paths to paths & POSIX path of chosenFile & linefeed
end repeat
return paths`;

const LINUX_PATTERNS = LIBRARY_EXTENSIONS.map((extension) => `*${extension}`).join(' ');

/** Lets the user of this computer choose files. None when they cancel. */
export function pickFiles(platform = process.platform): Promise<string[] | 'no picker'> {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY) return Promise.resolve('no picker');
  return new Promise((resolve) => {
    showPicker(platform, (error, stdout, stderr) => {
      // The screen may be that of a session that has ended.
      if (error) resolve(error.code === 'ENOENT' || /open display/i.test(stderr) ? 'no picker' : []);
      else resolve(stdout.split(/\r?\n/).filter((line) => line.trim() !== ''));
    });
  });
}

function showPicker(platform: NodeJS.Platform, done: ProcessCallback): void {
  if (platform === 'win32') {
    const script = programFile('server/scripts/pick-files.ps1');
    const args = ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-File', script];
    execFileConsole('powershell', args, OPTIONS, done);
  } else if (platform === 'darwin') {
    execFileGui('osascript', ['-e', MAC_SCRIPT], OPTIONS, done);
  } else {
    // Its patterns tell letter case apart, and cameras write names in capitals.
    const filter = `Images and Videos | ${LINUX_PATTERNS} ${LINUX_PATTERNS.toUpperCase()}`;
    const args = ['--file-selection', '--multiple', '--separator=\n', `--file-filter=${filter}`];
    execFileGui('zenity', [...args, `--title=${TITLE}`], OPTIONS, done);
  }
}
