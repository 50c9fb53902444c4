export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

/** Their entries are always written: a refused upload must be traceable without switching anything on first. */
const AGENCY_DOMAINS = [
  'adobe',
  'shutterstock',
  'getty',
  'pond5',
  'dreamstime',
  'depositphotos',
  'ftp-destinations',
] as const;

/** The areas a log entry can belong to. Server, shell and page share this one closed list. */
export const LOG_DOMAINS = [
  'startup',
  'http',
  'db',
  'files',
  'watcher',
  'jobs',
  'ai',
  'browser',
  ...AGENCY_DOMAINS,
  'ddns',
  'ms-report',
  'shell',
  'ui',
] as const;

export type LogDomain = (typeof LOG_DOMAINS)[number];

/** Shown as hints of the filter buttons in the settings. */
export const DOMAIN_DESCRIPTIONS: Record<LogDomain, string> = {
  startup: 'Process boot & init sequencing (DB open, migrations, port bind)',
  http: 'HTTP server plumbing: SSE, request-level errors, middleware',
  db: 'SQLite: open / migrate / maintenance',
  files: 'File operations: move / EXIF / scan / thumbnail / workspaces',
  watcher: 'Folder watching: fs events / auto-scan / badge updates',
  jobs: 'Job coordinator: orchestration / schedule / watchdog',
  ai: 'AI pipeline: recognize / Ollama / recovery / preflight',
  browser: 'Browser automation: launch / captcha / approval',
  adobe: 'Adobe Stock submission flow (agency — always shown)',
  shutterstock: 'Shutterstock submission flow (agency — always shown)',
  getty: 'Getty/iStock submission flow (agency — always shown)',
  pond5: 'Pond5 submission flow (agency — always shown)',
  dreamstime: 'Dreamstime FTP upload + CSV flow (agency — always shown)',
  depositphotos: 'Depositphotos FTP upload + Batch import flow (agency — always shown)',
  'ftp-destinations': 'Custom FTP destination uploads: test / browse / upload (agency — always shown)',
  ddns: 'DDNS client: heartbeat / handshake / revoke',
  'ms-report': 'Microstock status & earnings reports',
  shell: 'Desktop shell: bridge / window / update / lifecycle',
  ui: 'Page UI: render errors / window errors / unhandled failures',
};

/** So talkative that they start deselected in the filter. */
const DEFAULT_DEBUG_EXCLUDED_DOMAINS: readonly LogDomain[] = ['watcher', 'ms-report'];

/** The filter that a fresh installation starts with, as the setting `debugLogTags` stores it. */
export const DEFAULT_DEBUG_TAGS = LOG_DOMAINS.filter(
  (domain) => !isAgencyDomain(domain) && !DEFAULT_DEBUG_EXCLUDED_DOMAINS.includes(domain),
).join(',');

export function isLogDomain(value: unknown): value is LogDomain {
  return (LOG_DOMAINS as readonly unknown[]).includes(value);
}

export function isAgencyDomain(domain: LogDomain): boolean {
  return AGENCY_DOMAINS.some((agency) => agency === domain);
}

export interface LogGate {
  /** The user's debug switch. */
  enabled: boolean;
  /** Empty lets every domain pass. */
  domains: ReadonlySet<LogDomain>;
}

/** Errors and agency entries pass whatever the user chose; the filter can only hold back the rest. */
export function passesLogGate(gate: LogGate, level: LogLevel, domain: LogDomain): boolean {
  return level === 'error' || isAgencyDomain(domain) || (gate.enabled && filterAllows(gate.domains, domain));
}

export function filterAllows(filter: ReadonlySet<LogDomain>, domain: LogDomain): boolean {
  return filter.size === 0 || filter.has(domain);
}

/** A name that is no domain comes from an older version, whose filter means nothing today: let all pass. */
export function domainFilterOf(tokens: readonly string[]): ReadonlySet<LogDomain> {
  return new Set(tokens.every(isLogDomain) ? tokens : []);
}
