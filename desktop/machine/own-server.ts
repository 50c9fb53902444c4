import { createHash, X509Certificate } from 'node:crypto';
import { request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { parseJson } from '../../common/json';

/** The server inside this process, as the page and the shell reach it. */
export interface OwnServer {
  port: number;
  /** Its self-signed certificate as PEM text. Without one it speaks plain HTTP. */
  certificate?: string;
}

export function addressOf({ port, certificate }: OwnServer): `http${string}` {
  return `${certificate ? 'https' : 'http'}://localhost:${port}`;
}

/** What the browser needs to trust this certificate and no other. */
export function keyHash(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}

/**
 * Has the server show the agency's SFTP details in a browser. It answers when they are on the screen, and the
 * user may have to sign in first: there is no time limit.
 */
export async function openAdobeSftpPanel(server: OwnServer): Promise<{ ok: true }> {
  const { status, text } = await post(server, '/api/microstock/adobe/open-sftp-panel');
  const body = parseJson(text);
  if (status >= 200 && status < 300) return body as { ok: true };
  const error = (body as { error?: string | { message?: string } } | undefined)?.error;
  const message = typeof error === 'object' ? error.message : error;
  throw new Error(message || `SFTP panel route failed: HTTP ${status}`);
}

function post(server: OwnServer, path: string): Promise<{ status: number; text: string }> {
  const request = server.certificate ? requestHttps : requestHttp;
  return new Promise((resolve, reject) => {
    const exchange = request(
      `${addressOf(server)}${path}`,
      // The server may listen on IPv4 only. The certificate counts for this one request.
      { method: 'POST', ca: server.certificate, family: 4, agent: false },
      (answer) => {
        const parts: Buffer[] = [];
        answer.on('data', (part: Buffer) => parts.push(part));
        answer.on('error', reject);
        answer.on('end', () =>
          resolve({ status: answer.statusCode ?? 0, text: Buffer.concat(parts).toString('utf8') }),
        );
      },
    );
    exchange.on('error', reject);
    exchange.end();
  });
}
