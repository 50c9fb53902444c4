import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { run } from './prepare.mjs';

const programs = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge'];
const applications = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
];

/** Where Debian puts both its Chromium and the one without windows. */
const DEBIAN = '/usr/lib/chromium';

/** The tests need a browser and a display. On a bare Debian they are installed, elsewhere asked for. */
export function ensureChromium() {
  const hasBrowser = process.env.CVO_CHROME || programs.some(onPath) || applications.some(existsSync);
  const hasDisplay = process.platform !== 'linux' || onPath('Xvfb');
  const mayInstall = process.platform === 'linux' && process.getuid?.() === 0 && onPath('apt-get');
  if ((!hasBrowser || !hasDisplay) && !mayInstall) {
    console.error('The tests need Chrome, Chromium or Edge, and on Linux Xvfb. Please install them first.');
    process.exit(1);
  }
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  if (!hasBrowser || !hasDisplay) {
    console.log('Installing Chromium and a virtual display for the tests…');
    console.log('If this fails, install Chrome and Xvfb yourself.');
    run('apt-get', ['update', '-qq'], { env });
    run('apt-get', ['install', '-y', '-qq', 'chromium', 'xvfb', 'fonts-noto-cjk'], {
      env,
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  }
  const isSlow = existsSync(`${DEBIAN}/chromium`) && !existsSync(`${DEBIAN}/chromium-headless-shell`);
  if (!isSlow || !mayInstall || process.env.CVO_CHROME) return;
  console.log('Installing a lighter Chromium for hidden browsers. Without it the tests take longer.');
  console.log('This may also update the Chromium that is installed…');
  for (const task of [['update'], ['install', '-y', 'chromium-headless-shell']])
    spawnSync('apt-get', task, { env, stdio: 'ignore' });
}

/** @param {string} program */
function onPath(program) {
  const search = process.platform === 'win32' ? 'where' : 'which';
  return spawnSync(search, [program], { stdio: 'ignore' }).status === 0;
}
