import { renameSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { pollUntil } from '../../../server/lib/waits';
import { reportPortalRefusal } from '../../../server/services/job-coordinator/refusals/portal-refusal-latch';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getDb } from '../../../server/services/storage/database';
import { deleteSetting, setSetting } from '../../../server/services/storage/settings';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { check } from '../../server/approval-client';
import { at } from '../../server/running-library';
import { json } from '../../stand-ins/portal-replies';
import {
  cardOf,
  chrome,
  described,
  history,
  idsAtPortal,
  KEYWORDS,
  portal,
  run,
  runAgainstShutterstock,
  stored,
} from '../helpers/shutterstock-runs';

/** A pause moves the clock, and lasts only until the page has its answers. The test may act in it. */
const pauses = vi.hoisted(() => ({
  page: undefined as Page | undefined,
  answered: async () => {},
  during: (): unknown => undefined,
}));
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<typeof import('../../../server/lib/waits')>()),
  pollUntil: vi.fn((await original<typeof import('../../../server/lib/waits')>()).pollUntil),
  async sleep(ms: number, signal?: AbortSignal) {
    await pauses.answered();
    pauses.during();
    vi.setSystemTime(Date.now() + ms);
    return signal?.aborted ? 'stopped' : 'done';
  },
}));
vi.mock('../../../server/submission/browser/chrome/launcher', async (original) => {
  const real = await original<typeof import('../../../server/submission/browser/chrome/launcher')>();
  const launchBrowser: typeof real.launchBrowser = async (options) => {
    const launched = await real.launchBrowser(options);
    const { hasten, watchRequests } = await import('../helpers/shutterstock-haste');
    hasten(launched.page, (ms) => vi.setSystemTime(Date.now() + ms));
    pauses.page = launched.page;
    pauses.answered = watchRequests(launched.page);
    return launched;
  };
  return { ...real, launchBrowser };
});
vi.mock('../../../server/services/job-coordinator/refusals/portal-refusal-latch', { spy: true });

runAgainstShutterstock();
beforeEach(() => {
  vi.clearAllMocks();
  pauses.during = () => {};
});

const LIST = 'GET /api/next/media/list';
const BAD_GATEWAY = { status: 502, body: '<h1>Bad Gateway</h1>' };

const photos = (count: number) => described(Array.from({ length: count }, (_, index) => `p${index + 1}.jpg`));
const submissions = () => portal.state.submissions.map(({ names, outcome }) => `${names.length} ${outcome}`);
const wasAccepted = () => portal.state.submissions.some(({ outcome }) => outcome === 'accepted');

/** Acts in the first pause in which the condition holds. */
function once(condition: () => boolean, act: () => unknown): void {
  pauses.during = () => {
    if (!condition()) return;
    pauses.during = () => {};
    act();
  };
}


function dump() {
  const tables = getDb().prepare("SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite_%' AND sql NOT LIKE '%VIRTUAL%'").pluck().all() as string[];
  return tables.filter((t) => !/_(data|idx|content|docsize|config)$/.test(t)).map((table) => [table, getDb().prepare(`SELECT * FROM "${table}"`).all() as object[]] as const);
}
function restore(tables: ReturnType<typeof dump>) {
  const db = getDb();
  db.pragma('foreign_keys = OFF');
  db.transaction(() => {
    for (const [table, rows] of tables) {
      if (!/status|setting|approv|histor/i.test(table)) continue;
      db.prepare(`DELETE FROM "${table}"`).run();
      for (const row of rows) {
        const keys = Object.keys(row);
        db.prepare(`INSERT INTO "${table}" (${keys.map((k) => `"${k}"`).join()}) VALUES (${keys.map(() => '?').join()})`).run(...Object.values(row));
      }
    }
  })();
  db.pragma('foreign_keys = ON');
}

const STEPS = (process.env.ZZ ?? '1').split(',').map(Number);
it.each(STEPS)('killed at pause %i', { timeout: 300_000 }, async (k) => {
  portal.state.delays = { arrival: 0, leaving: 1, reviewList: 3 } as never;
  portal.state.clockOffsetMs = k % 2 ? 90_000 : -400_000;
  const names = [`k${k}a.jpg`, `k${k}b.jpg`];
  const files = await described(names);
  once(() => cardOf(names[1]!) !== undefined, () => stopPipelineDirect('shutterstock'));
  await run(files);
  vi.setSystemTime(Date.now() + 600_000);
  let count = 0;
  let snapshot: ReturnType<typeof dump> | undefined;
  let atLine = '';
  pauses.during = () => {
    if (++count !== k) return;
    snapshot = dump();
    stopAllRuns(); closeAllBrowsers(); pauses.page?.browser().disconnect();
  };
  await run(files, {}, (line) => { if (!snapshot) atLine = line; });
  pauses.during = () => {};
  if (snapshot) restore(snapshot);
  const after = portal.assets().filter((a) => names.includes(a.originalFilename)).map((a) => `${a.originalFilename}:${a.place}`);
  const between = stored(files);
  const results = [];
  for (const wait of k % 2 ? [1_000_000, 1_000_000, 1_000_000] : [30_000, 1_000_000, 1_000_000]) {
    if (stored(files).every((id) => id && id !== 'no id')) break;
    vi.setSystemTime(Date.now() + wait);
    const r = await run(files);
    results.push(r.errors.join('|'));
  }
  const end = portal.names('pending').filter((n) => names.includes(n)).sort();
  const fs = await import('node:fs');
  fs.appendFileSync('/tmp/zz-kills.txt', JSON.stringify({ k, count, killed: !!snapshot, atLine, after, between, results, end, left: portal.names('not-submitted'), stored: stored(files), ids: idsAtPortal(files) }) + '\n');
  expect(end).toEqual(names);
  expect(stored(files)).toEqual(idsAtPortal(files));
});
