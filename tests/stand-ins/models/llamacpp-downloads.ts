import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import tls from 'node:tls';
import { standInCertificate } from '../certificate';

export interface HostedFile {
  content: Buffer;
  /** What the listing says in place of the true digest; null for none. */
  digest?: string | null;
  /** "cut" and "stall" send the first half only. */
  fault?: 'cut' | 'stall' | 'ignore-range' | 'no-length' | 'error';
  redirectTo?: string;
}

/**
 * The release downloads and the model hub in one HTTPS server, which this process trusts until it is closed.
 * Files go by their names, whatever release, repository or commit is asked for; but `main`, the newest, has replaced
 * each of them.
 */
export async function startDownloadHost() {
  const { key, cert } = await standInCertificate();
  const files = new Map<string, HostedFile>();
  const requests: { path: string; range?: string }[] = [];
  const server = createServer({ key, cert }, (request, response) => {
    const path = request.url ?? '';
    requests.push({ path, range: request.headers.range });
    const listing = listingAt(path, files);
    const file = path.includes('/resolve/main/')
      ? { content: Buffer.from('replaced') }
      : files.get(path.split('/').at(-1) ?? '');
    // As the real release API does.
    if (listing && !request.headers['user-agent']) response.writeHead(403).end();
    else if (listing) response.end(JSON.stringify(listing));
    else if (file) sendFile(file, request, response);
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  // NODE_EXTRA_CA_CERTS is read only when a process starts.
  const { connect } = tls;
  tls.connect = ((options: tls.ConnectionOptions) => connect({ ...options, ca: cert })) as typeof connect;
  return {
    url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    files,
    requests,
    close() {
      tls.connect = connect;
      server.closeAllConnections();
      server.close();
    },
  };
}

/** A .tar.gz of these files, by path, all of them executable. */
export function archiveOf(members: Record<string, string>): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-archive-'));
  try {
    for (const [name, text] of Object.entries(members)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text, { mode: 0o755 });
    }
    return execFileSync('tar', ['-czf', '-', '-C', folder, '.']);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

function listingAt(path: string, files: Map<string, HostedFile>): object | undefined {
  const listed = [...files].map(([name, { content, digest }]) => ({
    name,
    size: content.length,
    digest: digest === undefined ? createHash('sha256').update(content).digest('hex') : digest,
  }));
  if (/^\/repos\/ggml-org\/llama\.cpp\/releases\/tags\/b\d+$/.test(path)) {
    return {
      assets: listed.map((asset) => ({ ...asset, digest: asset.digest && `sha256:${asset.digest}` })),
    };
  }
  if (/^\/api\/models\/[^/]+\/[^/]+\/tree\/[0-9a-f]{40}\?expand=1$/.test(path)) {
    return listed.map(({ name, digest }) => ({ path: name, ...(digest && { lfs: { oid: digest } }) }));
  }
}

function sendFile(
  { content, fault, redirectTo }: HostedFile,
  request: IncomingMessage,
  response: ServerResponse,
) {
  if (redirectTo) return response.writeHead(302, { location: redirectTo }).end();
  if (fault === 'error') return response.writeHead(500).end();
  const from =
    fault === 'ignore-range' ? 0 : Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
  if (from >= content.length) return response.writeHead(416).end();
  const rest = content.subarray(from);
  response.writeHead(from > 0 ? 206 : 200, fault === 'no-length' ? {} : { 'content-length': rest.length });
  if (fault !== 'cut' && fault !== 'stall') return response.end(rest);
  response.write(rest.subarray(0, rest.length / 2), () => fault === 'cut' && response.destroy());
}
