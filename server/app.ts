import { readFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { SETTINGS_DEFAULTS } from '../common/settings-defaults';
import { createApplication } from './layers';
import { getAppDataDir } from './lib/app-data-dir';
import { closeHttpServer, createHttpServer, type HttpServer } from './lib/http/http-server';
import { setConsoleEcho } from './lib/logger/debug-log';
import { type ErrorReporter, NoopReporter } from './lib/logger/error-reporter';
import { getLogger, initProcessLogger } from './lib/logger/registry';
import { ensureCerts } from './services/remote/certificate';
import { startServices, stopServices } from './startup';

export interface ServerOptions {
  /** 0 lets the system choose; `listening` then tells which. */
  port: number;
  /** The folder of the built page. Without it the server serves the API alone, over plain HTTP. */
  staticDir?: string;
  /** Listen on every IPv4 interface instead of this computer only. */
  remoteAccess?: boolean;
  httpsEnabled?: boolean;
  errorReporter?: ErrorReporter;
}

export interface RunningServer {
  server: HttpServer;
  port: number;
  /** The bound port, once the server listens. When that fails, nobody else hears of it: do not swallow it. */
  listening: Promise<number>;
  /** Stops all work and closes what is open. Settles within five seconds. */
  shutdown(): Promise<void>;
}

/** Starts the one local server, once per process. Rejects when the library cannot be opened or migrated. */
export async function createServer(options: ServerOptions): Promise<RunningServer> {
  const {
    port,
    staticDir,
    remoteAccess = SETTINGS_DEFAULTS.remoteAccess === '1',
    httpsEnabled = SETTINGS_DEFAULTS.httpsEnabled === '1',
    errorReporter = new NoopReporter(),
  } = options;

  const isDevelopment = staticDir === undefined;
  initProcessLogger(errorReporter, isDevelopment);
  setConsoleEcho(isDevelopment);
  await startServices();

  const certificate = httpsEnabled && !isDevelopment ? await readCertificate() : undefined;
  const server = createHttpServer(createApplication(staticDir).callback(), certificate);
  const listening = listen(server, port, remoteAccess ? '0.0.0.0' : '127.0.0.1', certificate !== undefined);

  let stopped: Promise<void> | undefined;
  const shutdown = () => {
    stopped ??= stopServices().finally(() => closeHttpServer(server));
    return stopped;
  };
  return { server, port, listening, shutdown };
}

async function readCertificate(): Promise<{ key: Buffer; cert: Buffer }> {
  const { keyPath, certPath } = await ensureCerts(join(getAppDataDir(), 'certs'));
  const [key, cert] = await Promise.all([readFile(keyPath), readFile(certPath)]);
  return { key, cert };
}

function listen(server: HttpServer, port: number, host: string, isSecure: boolean): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, host, () => {
      server.off('error', reject);
      const bound = (server.address() as AddressInfo).port;
      const address = isSecure ? `https://${host}:${bound} (self-signed)` : `http://${host}:${bound}`;
      getLogger('startup').info(`Server running on ${address}`);
      resolve(bound);
    });
  });
}
