import { ensureChromium } from './chromium.mjs';
import { run } from './prepare.mjs';

ensureChromium();
run('npm', ['run', '--silent', 'build']);
run('npm', ['run', '--silent', 'check']);
run('npx', ['vitest', 'run', ...process.argv.slice(2)]);
