/**
 * No browser opens a page there, as the standard for their requests demands: they belong to services that a prepared
 * page could otherwise speak to.
 */
export const BLOCKED_PORTS: ReadonlySet<number> = new Set([
  ...[1, 7, 9, 11, 13, 15, 17, 19, 20, 21, 22, 23, 25, 37, 42, 43, 53, 69, 77, 79, 87, 95],
  ...[101, 102, 103, 104, 109, 110, 111, 113, 115, 117, 119, 123, 135, 137, 139, 143, 161, 179],
  ...[389, 427, 465, 512, 513, 514, 515, 526, 530, 531, 532, 540, 548, 554, 556, 563, 587, 601, 636],
  ...[989, 990, 993, 995, 1719, 1720, 1723, 2049, 3659, 4045, 4190, 5060, 5061, 6000, 6566],
  ...[6665, 6666, 6667, 6668, 6669, 6679, 6697, 10080],
]);

/** The port that the user has chosen, or nothing when the stored text names none that can be used. */
export function storedPort(text: string | undefined): number | undefined {
  const port = Number.parseInt(text ?? '', 10);
  return port >= 1 && port <= 65535 && !BLOCKED_PORTS.has(port) ? port : undefined;
}

/** Under which address the internet sees the home connection. Each source gives a public IPv4 address or null. */
export interface WanIpResult {
  upnp: string | null;
  external: string | null;
  /** "split" is typical for a VPN: the echo service then sees its exit, not the router. */
  status: 'none' | 'upnp-only' | 'external-only' | 'matched' | 'split';
  /** ISO-8601. */
  detectedAt: string;
}

/** How the last message to the dynamic-DNS service went. */
export interface DdnsLastStatus {
  /** What the service said, or "unknown". */
  reachable: unknown;
  ip: string | null;
  /** Epoch milliseconds. */
  lastHeartbeat: number;
  /** Only after a failure. */
  error?: string;
}

export interface DdnsStatus {
  /** False while this build knows no dynamic-DNS service. */
  configured: boolean;
  claimed: boolean;
  /** The claimed name without the parent domain. */
  subdomain: string | null;
  claimedBy?: { sub?: string; email?: string };
  /** Only while no name is claimed. */
  accountUsage?: DdnsAccountUsage;
  lastStatus?: DdnsLastStatus;
}

/** The names that the account holds and the most it may hold; null for what the service has not told. */
export interface DdnsAccountUsage {
  current: number | null;
  max: number | null;
}

export type DdnsErrorCode = 'unauthorized' | 'network' | 'not_configured';

export type DdnsClaimResult =
  | { subdomain: string; url: string; token?: string; error?: undefined }
  | {
      error: DdnsErrorCode | 'invalid_format' | 'reserved' | 'name_taken' | 'limit_reached' | 'race_lost';
    };

export type DdnsReleaseResult =
  | { released: true; remaining?: unknown[]; error?: undefined }
  | { error: DdnsErrorCode | 'not_owner' | 'no_such_subdomain' };
