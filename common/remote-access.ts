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
