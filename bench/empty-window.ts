import { join } from 'node:path';
import { launchChrome } from '../server/lib/chrome';

/* All that a program must do to have a window: nothing stands behind it, and nothing is in it. */

const browser = await launchChrome({
  profile: join(process.cwd(), 'window-profile'),
  headless: false,
  pipe: true,
  defaultViewport: null,
  args: ['--app=data:text/html,<title>Empty</title>'],
});
process.once('SIGTERM', () => browser.close());
