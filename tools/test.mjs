import { ensureChromium } from './chromium.mjs';
import { run } from './prepare.mjs';

ensureChromium();
run('npm', ['run', '--silent', 'build']);
run('npm', ['run', '--silent', 'check']);
run('npx', ['vitest', 'run', '--silent=passed-only', ...process.argv.slice(2)]);
