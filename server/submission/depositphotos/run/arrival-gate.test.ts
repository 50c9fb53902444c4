import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { FtpClientLike } from '../../transfer/ftp/ftp-session';
import { DepositphotosLoggedOutError } from '../portal/page-portal';
import { normaliseItem } from '../portal/unfinished';
import { type ArrivalOptions, waitForArrival } from './arrival-gate';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const NAME = 'pier 1.jpg';
const SHOWN: Record<string, string> = { y: NAME, n: 'pier 2.jpg', s: 'Piér_1.JPG' };

/**
 * A letter for each poll, the last one for ever: "y" shows the name, "n" another, "s" one that is spelled otherwise; "!"
 * fails, "L" is logged out.
 */
async function wait(listings: string, reads: string, more: Partial<ArrivalOptions> = {}) {
  let polls = 0;
  const shownIn = (script: string, poll: number) => {
    const letter = script[poll] ?? script.slice(-1);
    if (letter === '!') throw new Error('down');
    if (letter === 'L') throw new DepositphotosLoggedOutError('test');
    return SHOWN[letter] ?? '';
  };
  const client = { list: async () => [{ name: shownIn(listings, polls), size: 1 }], close() {} };
  const waiting = waitForArrival([NAME], {
    connect: async () => client as unknown as FtpClientLike,
    readPortal: async () => new Map([[shownIn(reads, polls++), [normaliseItem({})]]]),
    relogin: async () => true,
    signal: new AbortController().signal,
    ...more,
  });
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  const result = await waiting;
  const fate = (['arrived', 'dropped', 'notFound', 'pending'] as const).filter(
    (list) => result[list].length > 0,
  );
  return `${result.status} ${fate} ${polls}`;
}

const justSent = { transferredAt: new Map([[NAME, 0]]) };

it.each<[string, string, Partial<ArrivalOptions>, string]>([
  ['n', 'y', {}, 'done arrived 1'],
  ['n', 'n', {}, 'timeout pending 81'],
  ['yn', 'n', {}, 'done dropped 15'],
  ['n', 'n', justSent, 'done dropped 14'],
  ['n', `${'n'.repeat(13)}y`, justSent, 'done arrived 14'],
  ['n', `${'n'.repeat(13)}!n`, justSent, 'done dropped 15'],
  ['n', `${'s'.repeat(14)}n`, justSent, 'timeout pending 81'],
  ['nyn', 's', { graceMs: 0 }, 'done notFound 4'],
  ['n!n', 'n', { graceMs: 0 }, 'done notFound 3'],
  ['!', 'n', {}, 'timeout pending 81'],
  ['n', 'n', { untracked: [NAME] }, 'timeout pending 81'],
  ['y', 'n!n', { connect: undefined, graceMs: 0 }, 'done notFound 3'],
  ['y', '!!n!!y', {}, 'done arrived 6'],
  ['y', '!', {}, 'error pending 3'],
  ['y', 'LnL', {}, 'error pending 3'],
  ['y', 'L', { relogin: async () => false }, 'error pending 1'],
  ['y', 'n', { signal: AbortSignal.abort() }, 'aborted pending 0'],
])('listings %s, reads %s, %j: %s', async (listings, reads, options, end) => {
  expect(await wait(listings, reads, options)).toBe(end);
});
