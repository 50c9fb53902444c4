import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { BLOCKED_PORTS } from '../../common/remote-access';
import { getAppDataDir } from '../../server/lib/app-data-dir';
import { DATABASE_FILE } from '../../server/services/storage/database';
import { setStrangeJournalAside } from '../../server/services/storage/strange-journal';

interface FirstPortDeps {
  /** A development run works on a port of its own. */
  isInstalled: boolean;
  generate(): number;
  findFreePort(preferred: number): Promise<number>;
  writeRemotePort(port: string): void;
}

/**
 * Gives a new installation a port of its own, so that nobody finds all installations by trying one well-known
 * port. Whatever the user has stored stays.
 */
export async function ensureRemotePort(settings: Record<string, string>, deps: FirstPortDeps): Promise<void> {
  if (!deps.isInstalled || (settings.remotePort ?? '') !== '') return;
  const port = String(await deps.findFreePort(deps.generate()));
  deps.writeRemotePort(port);
  settings.remotePort = port;
}

export const RANGE_LOW = 5000;
/** Above it Windows hands out ports by itself. */
export const RANGE_HIGH = 49151;

/** Ports of well-known services, which may start after us and would then find theirs taken; and what browsers refuse. */
export const RESERVED_PORTS: ReadonlySet<number> = new Set([
  ...BLOCKED_PORTS,
  // Databases, caches, queues
  ...[3306, 5432, 5984, 6379, 6443, 7474, 7687, 9200, 9300, 11211, 27017],
  // Web
  ...[8000, 8008, 8080, 8081, 8086, 8088, 8443, 8500, 8600, 8800, 8888, 8889],
  // Development tools
  ...[3000, 3001, 4040, 4200, 5000, 5001, 5173, 5601, 5672, 9000, 9090],
  // What photographers may run beside us
  ...[11434, 25565, 27015, 32400],
  // macOS
  ...[5353, 5354, 7000],
  // Remote desktops, chat, version control
  ...[5900, 6660, 6661, 6662, 6663, 6664, 9418, 10000, 15672],
]);

const MAX_RETRIES = 100;

export function generateRandomPort(random: () => number = Math.random): number {
  for (let draw = 0; draw < MAX_RETRIES; draw++) {
    const port = RANGE_LOW + Math.floor(random() * (RANGE_HIGH - RANGE_LOW + 1));
    if (!RESERVED_PORTS.has(port)) return port;
  }
  throw new Error(
    `generateRandomPort: blacklist too aggressive — ${MAX_RETRIES} retries all hit RESERVED_PORTS`,
  );
}

/** Stores the port before the server has opened, or even made, its database. */
export function persistRemotePortToDisk(port: string): void {
  const file = join(getAppDataDir(), DATABASE_FILE);
  mkdirSync(dirname(file), { recursive: true });
  setStrangeJournalAside(file);
  const db = new Database(file);
  try {
    db.exec('CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
    db.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES ('remotePort', ?)").run(port);
  } finally {
    db.close();
  }
}
