import { log } from '../../log';
import { DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS, type TokenRecord, type TokenSource } from '../session-token';
import { DEPOSITPHOTOS_PORTAL_MAX_CONSECUTIVE_FAILURES } from './rules';

export type PortalTokens = ReturnType<typeof createPortalTokens>;

/** A stale token and a refused file get the same empty answer. So the token is read again, and failures counted. */
export function createPortalTokens(source: TokenSource) {
  let current: TokenRecord | undefined;
  let rereading: Promise<void> | undefined;
  let rereads = 0;
  let failures = 0;
  let halted: 'noToken' | 'gaveUp' | undefined;

  function halt(cause: 'noToken' | 'gaveUp'): void {
    if (halted) return;
    halted = cause;
    const text =
      cause === 'noToken' ? 'no session token' : `${failures} uploads in a row failed with one session token`;
    log().warn(`website upload: ${text} — nothing more is sent through the Depositphotos website`);
  }

  function adopt(record: TokenRecord | undefined): void {
    if (record?.generation !== current?.generation) failures = 0;
    current = record;
    if (!record) halt('noToken');
  }

  async function reread(): Promise<void> {
    log().info(
      `website upload: an answer had no item id — reading the session token again (${++rereads} of ${DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS})`,
    );
    adopt(await source.refresh());
    rereading = undefined;
  }

  return {
    start: async () => adopt(source.current() ?? (await source.refresh())),
    /** The re-read under way. No request starts meanwhile. */
    busy: () => rereading,
    halted: () => halted,
    /** What to send the next request with, unless it is time to give up. */
    take(): TokenRecord | undefined {
      if (failures >= DEPOSITPHOTOS_PORTAL_MAX_CONSECUTIVE_FAILURES) halt('gaveUp');
      return halted ? undefined : current;
    },
    succeeded(): void {
      failures = 0;
    },
    failed(sentWith: TokenRecord, isWorthRereading: boolean): void {
      if (sentWith.generation !== current?.generation) return;
      failures++;
      if (isWorthRereading && !halted && rereads < DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS)
        rereading ??= reread();
    },
  };
}
