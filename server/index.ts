import { existsSync } from 'node:fs';
import { createServer } from './app';
import { errorText } from './lib/error-text';
import { readSettingsFromDb } from './services/storage/settings-snapshot';
import { StartRefusal } from './services/storage/single-instance';

const DEVELOPMENT_PORT = 3001;

if (existsSync('.env')) process.loadEnvFile('.env');

const settings = readSettingsFromDb();
const { shutdown } = await createServer({
  port: DEVELOPMENT_PORT,
  remoteAccess: settings.remoteAccess === '1',
  httpsEnabled: settings.httpsEnabled === '1',
}).catch((error: unknown) => {
  const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
  if (!isTaken && !(error instanceof StartRefusal)) throw error;
  console.error(isTaken ? `Port ${DEVELOPMENT_PORT} is taken by another program.` : errorText(error));
  process.exit(1);
});

for (const signal of ['SIGTERM', 'SIGINT'] as const) {
  process.once(signal, () => {
    shutdown().then(
      () => process.exit(0),
      (error: unknown) => {
        console.error('Shutdown failed:', error);
        process.exit(1);
      },
    );
  });
}
