import { ensureChromium } from './chromium.mjs';
import { ensureInstalled, run } from './prepare.mjs';

ensureInstalled();
ensureChromium();
run('npm', ['run', '--silent', 'build']);
run('npm', ['run', '--silent', 'check']);
run('npx', ['vitest', 'run', ...process.argv.slice(2)]);
