import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { SETTINGS_DEFAULTS } from '../common/settings-defaults';
import { getAppDataDir } from './lib/app-data-dir';
import { closeHttpServer, createHttpServer, type HttpServer } from './lib/http/http-server';
import { ensureCerts } from './services/remote/certificate';

export interface FrontDoorOptions {
  /** 0 lets the system choose. */
  port: number;
  /** The folder of the built page. Without it the server serves the API alone, over plain HTTP. */
  staticDir?: string;
  /** Listen on every IPv4 interface instead of this computer only. */
  remoteAccess?: boolean;
  httpsEnabled?: boolean;
}

export interface FrontDoor {
  /** The bound port. */
  port: number;
  /** Where it listens, as the log names it. */
  address: string;
  /** As PEM text, when it speaks HTTPS. */
  certificate?: string;
  /** Passes the requests on: those that wait, and all that come. */
  answerWith(listener: RequestListener): void;
  close(): Promise<void>;
}

const OPENING_PAGE = '/opening.html';

/**
 * Takes the port before there is a server behind it, so that the browser of the desktop window can start while the
 * server does. Requests wait meanwhile; only the opening page, which holds nothing of the library, comes at once.
 */
export async function openFrontDoor(options: FrontDoorOptions): Promise<FrontDoor> {
  const {
    port,
    staticDir,
    remoteAccess = SETTINGS_DEFAULTS.remoteAccess === '1',
    httpsEnabled = SETTINGS_DEFAULTS.httpsEnabled === '1',
  } = options;
  const pair = httpsEnabled && staticDir !== undefined ? await readCertificate() : undefined;

  let listener: RequestListener | undefined;
  const waiting: Parameters<RequestListener>[] = [];
  const receive: RequestListener = (request, response) => {
    if (listener) listener(request, response);
    else if (staticDir !== undefined && request.url === OPENING_PAGE) {
      response.setHeader('Content-Type', 'text/html; charset=utf-8');
      createReadStream(join(staticDir, OPENING_PAGE))
        .on('error', () => response.end())
        .pipe(response);
    } else waiting.push([request, response]);
  };

  const server = createHttpServer(receive, pair);
  const host = remoteAccess ? '0.0.0.0' : '127.0.0.1';
  const bound = await listen(server, port, host);
  return {
    port: bound,
    address: pair ? `https://${host}:${bound} (self-signed)` : `http://${host}:${bound}`,
    certificate: pair?.cert.toString(),
    answerWith(next) {
      listener = next;
      for (const exchange of waiting.splice(0)) next(...exchange);
    },
    close: () => closeHttpServer(server),
  };
}

async function readCertificate(): Promise<{ key: Buffer; cert: Buffer }> {
  const { keyPath, certPath } = await ensureCerts(join(getAppDataDir(), 'certs'));
  const [key, cert] = await Promise.all([readFile(keyPath), readFile(certPath)]);
  return { key, cert };
}

function listen(server: HttpServer, port: number, host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, host, () => {
      server.off('error', reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
