/* Which Chrome is started, and with which switches. None of them hides that the browser is automated. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

export type LaunchMode = 'headless' | 'visible';

export const DEFAULT_WINDOW = { width: 1920, height: 1080 };

function chromeCandidates(platform: string): string[] {
  if (platform === 'darwin') {
    const chrome = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';
    return [chrome, posix.join(homedir(), chrome)];
  }
  if (platform === 'win32') {
    const roots = ['C:\\Program Files', 'C:\\Program Files (x86)', win32.join(homedir(), 'AppData', 'Local')];
    return roots.map((root) => win32.join(root, 'Google', 'Chrome', 'Application', 'chrome.exe'));
  }
  return [
    '/usr/bin/google-chrome',
    '/usr/bin/google-chrome-stable',
    '/opt/google/chrome/chrome',
    '/usr/bin/chromium-browser',
    '/usr/bin/chromium',
  ];
}

/** As for the window, `CVO_CHROME` names the only browser that may be started. */
export function findChromeExecutable(): string {
  const chosen = process.env.CVO_CHROME;
  const candidates = chosen ? [chosen] : chromeCandidates(process.platform);
  const found = candidates.find((path) => existsSync(path));
  if (found) return found;
  throw new Error(
    `System Chrome not found. Install Google Chrome or set executablePath manually.\nChecked: ${candidates.join(', ')}`,
  );
}

export function buildLaunchArgs(mode: LaunchMode): string[] {
  const rules = process.env.CVO_SMOKE_HOST_RESOLVER_RULES;
  return [
    `--window-size=${DEFAULT_WINDOW.width},${DEFAULT_WINDOW.height}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--lang=en-US',
    // Some versions show a blank window even when headless.
    ...(mode === 'headless' ? ['--window-position=-32000,-32000'] : []),
    ...(rules ? [`--host-resolver-rules=${rules}`] : []),
  ];
}
