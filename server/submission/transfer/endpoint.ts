import { readFileSync } from 'node:fs';
import tls, { type SecureContext } from 'node:tls';
import { parseResolverRules } from '../../lib/resolver-rules';
import { codedError } from './transfer-error-kinds';

/** A server with its login. The password is never logged. */
export interface Endpoint {
  host: string;
  port: number;
  username: string;
  password: string;
  /** How long a server that says nothing at all is waited for. */
  silenceMs?: number;
}

export const DEFAULT_SILENCE_MS = 30_000;

export type Address = Pick<Endpoint, 'host' | 'port'>;

/** Where the connection really goes: a trial run leads it to a stand-in, as it does the browser. */
export function resolveAddress({ host, port }: Address): Address {
  const rules = process.env.CVO_SMOKE_HOST_RESOLVER_RULES;
  if (!rules) return { host, port };
  const target = parseResolverRules(rules)({ hostname: host, port: String(port) });
  if (!target) throw codedError('ENOTFOUND', `getaddrinfo ENOTFOUND ${host}`);
  return { host: target.hostname, port: Number(target.port) };
}

let trust: { extraFile: string | undefined; context: SecureContext } | undefined;

/**
 * Node's own authorities, those of `NODE_EXTRA_CA_CERTS`, and the system's where Node can read them. Kept, since
 * FTPS opens a connection for every file and the list takes long to read.
 */
export function trustedAuthorities(): SecureContext {
  const extraFile = process.env.NODE_EXTRA_CA_CERTS;
  if (!trust || trust.extraFile !== extraFile) {
    const system = (tls as { getCACertificates?(store: 'system'): string[] }).getCACertificates?.('system');
    const ca = [...tls.rootCertificates, ...readExtra(extraFile), ...(system ?? [])];
    trust = { extraFile, context: tls.createSecureContext({ ca }) };
  }
  return trust.context;
}

function readExtra(file: string | undefined): string[] {
  try {
    return file ? [readFileSync(file, 'utf8')] : [];
  } catch {
    // Node has warned of it at its start.
    return [];
  }
}
