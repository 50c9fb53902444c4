/* The token that proves the session to the website's uploads. It goes into no log, event, error or file. */
import { errorText } from '../../../lib/error-text';
import { log } from '../log';
import { assertLoggedIn, DepositphotosLoggedOutError, type Portal } from './page-portal';
import type { Website } from './session-holder';
import { UNFINISHED_PAGE_PATH } from './unfinished';

/** Beyond the first. */
export const DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS = 3;

/**
 * Users compare generations to learn whether a failed upload was sent with the token that is still
 * current.
 */
export interface TokenRecord {
  token: string;
  /** Rises only when a read gives another token. */
  generation: number;
}

export interface TokenSource {
  /**
   * Asks the website nothing. Undefined before the first read and after the source has given up.
   */
  current(): TokenRecord | undefined;
  /** Never fails. None is final for the run. */
  refresh(): Promise<TokenRecord | undefined>;
}

export async function readSessionToken(portal: Portal): Promise<string> {
  const response = await portal({ method: 'GET', path: UNFINISHED_PAGE_PATH, xhr: false });
  assertLoggedIn(response, UNFINISHED_PAGE_PATH);
  const [, token] = /swfu_user_ih\s*=\s*'([^']+)'/.exec(response.text) ?? [];
  // A page without a token counts as logged out, so the token source answers it with a login and
  // not with a plain retry.
  if (!token) throw new DepositphotosLoggedOutError(`no session token on ${UNFINISHED_PAGE_PATH}`);
  return token;
}

/** The fields that open both upload forms, in their order. */
export function uploadFields(token: string, progressId: string, mode: string) {
  // The website wants the same token under two names. The order here is the order in the form.
  const fields = { 'X-Progress-ID': progressId, swfu_ssid: token, swfu_user_ih: token, file_mode: mode };
  return Object.entries(fields).map(([name, value]) => ({ name, value }));
}

/** One for a run. */
export function createTokenSource({ portal, relogin }: Website): TokenSource {
  let latest: TokenRecord | undefined;
  let dead = false;
  // Never reset: a second logged-out answer in the run is final, even many refreshes later.
  let relogged = false;
  // Counts over the whole run, failed reads included.
  let requests = 0;
  let inFlight: Promise<TokenRecord | undefined> | undefined;

  // Clears `latest` too, so that `current` no longer hands out a token that is known to be
  // useless.
  function giveUp(why: string): undefined {
    dead = true;
    latest = undefined;
    log().warn(
      `Depositphotos session token: ${why} — nothing more is uploaded through the Depositphotos website in this run`,
    );
  }

  function keep(token: string): TokenRecord {
    // The same token keeps its record and generation. After a with generation 1, another a stays
    // at 1 and b gets 2.
    const record = latest?.token === token ? latest : { token, generation: (latest?.generation ?? 0) + 1 };
    latest = record;
    log().debug(`Depositphotos session token read (generation ${record.generation})`);
    return record;
  }

  async function read(): Promise<TokenRecord | undefined> {
    let hasJustFailed = false;
    // The count starts at 0 and the limit is 3, so a run makes four requests at most: the first
    // and three re-reads.
    while (requests <= DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS) {
      requests++;
      try {
        return keep(await readSessionToken(portal));
      } catch (error) {
        if (error instanceof DepositphotosLoggedOutError) {
          if (relogged) return giveUp('logged out again after the one repeated login');
          relogged = true;
          log().warn('Depositphotos session token: logged out — logging in again (once per run)');
          if (!(await relogin())) return giveUp('the repeated login was not completed');
          // The login starts a new row: a failure before it and one after it are not two in a row.
          hasJustFailed = false;
        } else {
          if (hasJustFailed) return giveUp(`could not be read twice in a row (${errorText(error)})`);
          hasJustFailed = true;
          log().warn(
            `Depositphotos session token: could not be read (${errorText(error)}) — reading it once more`,
          );
        }
      }
    }
    // The budget is spent. Without any token the run cannot go on; with one, the last token stays
    // in use, as it may still be good.
    if (!latest) return giveUp("no token was read within this run's token reads");
    log().debug(
      `Depositphotos session token: this run's ${DEPOSITPHOTOS_PORTAL_MAX_TOKEN_READS} re-reads are used — keeping generation ${latest.generation}`,
    );
    return latest;
  }

  return {
    current: () => latest,
    async refresh() {
      if (dead) return undefined;
      // Callers at the same moment share one read, so that they spend one request of the budget
      // and not one each.
      inFlight ??= read().finally(() => {
        inFlight = undefined;
      });
      return inFlight;
    },
  };
}
