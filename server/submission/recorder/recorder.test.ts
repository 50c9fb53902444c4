import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { closeDatabase } from '../../services/storage/database';
import { setAgencyRecording } from './gate';
import {
  agencyRecorderIdle,
  agencyRecorderStats,
  configureAgencyRecorder,
  recordAgencyPage,
  recordAgencyReply,
} from './recorder';
import type { AgencyRecording, AgencyReplyInput } from './recording';
import { duplicateKey, readRelPath, recordingRelPath } from './recording-names';
import { LAST_PAGE } from './steps';
import type { RecordingStore } from './store';

const REPLY: AgencyReplyInput = {
  agency: 'adobe',
  step: 'uploads-list',
  method: 'GET',
  url: '/en/uploads',
  status: 200,
  body: '{"id":1}',
};

/** With `failWrite`, every write fails with what that gives. */
function createMemoryRecordingStore({ failWrite }: { failWrite?: () => unknown } = {}) {
  const files = new Map<string, string>();
  const store: RecordingStore = {
    has: async (...identity) =>
      [...files.keys()].some((path) => readRelPath(path)?.key === duplicateKey(...identity)),
    async write(rec, text) {
      if (failWrite) throw failWrite();
      files.set(recordingRelPath(rec), text);
    },
    async prune() {},
    summary: async () => ({ files: files.size, bytes: 0 }),
  };
  return { ...store, files };
}

afterEach(closeDatabase);
let store: ReturnType<typeof createMemoryRecordingStore>;
beforeEach(() => {
  store = createMemoryRecordingStore();
  configureAgencyRecorder({ store, pageReadTimeoutMs: 10 });
  setAgencyRecording(true);
});

async function record(...replies: Partial<AgencyReplyInput>[]): Promise<AgencyRecording[]> {
  for (const reply of replies) recordAgencyReply({ ...REPLY, ...reply });
  await agencyRecorderIdle();
  return [...store.files.values()].map((text) => JSON.parse(text));
}

test('a structure is recorded once, and only for a known step while the switch is on', async () => {
  for (const reply of [{}, { body: '{"id":2}' }, { step: 'constructor' }, { step: () => null }])
    recordAgencyReply({ ...REPLY, ...reply });
  setAgencyRecording(false);
  expect(await record({ body: '[]' })).toMatchObject([
    {
      format: 'cvo-agency-recording/1',
      step: 'uploads-list',
      body: { id: 1 },
      shape: { signature: '{id:num}' },
    },
  ]);
});

test.each<[Partial<AgencyReplyInput>, string | null]>([
  [{ status: 500 }, 'http-500'],
  [{ status: 401, body: '<a href="//auth.services.adobe.com">' }, 'login-wall'],
  [{ body: '{"next":"auth.services.adobe.com"}' }, null],
  [{ step: ({ json }) => (json ? 'limit-refused' : null), status: 400 }, null],
  [{ agency: 'shutterstock', step: 'submit-outcome', variant: 'photo-pending' }, 'photo-pending'],
  [{ agency: 'shutterstock', step: 'submit-outcome', variant: 'photo-../x' }, null],
])('%j has the variant %s', async (reply, variant) => {
  expect(await record(reply)).toMatchObject([{ variant }]);
});

test('no address and no token is stored, not in the signature either', async () => {
  const recordings = await record(
    {
      agency: 'shutterstock',
      step: 'ftps-login-refused',
      body: { code: 530, message: '530 Login failed for jane42@example.com' },
    },
    { body: '{"jane@example.com":1}' },
    { body: 'Bearer ab12jane34' },
    { body: `${'x '.repeat(4091)}jane@example.com` },
  );
  expect(recordings).toHaveLength(4);
  expect(JSON.stringify(recordings)).not.toContain('jane');
  expect(recordings[0]?.shape.signature).toMatch(/^ftp:530\n# Login failed for <email#\w{4}>$/);
});

test('a burst is dropped, and a full disk is told once and stops nothing', async () => {
  const log = { warn: vi.fn(), debug: vi.fn() };
  const failWrite = vi.fn(() => Object.assign(new Error('full'), { code: 'ENOSPC' }));
  const failing = {
    ...createMemoryRecordingStore({ failWrite }),
    prune: () => Promise.reject(new TypeError('odd')),
  };
  configureAgencyRecorder({ store: failing, log });
  await record(...Array(22).fill({}));
  expect(agencyRecorderStats()).toEqual({ pending: 0, dropped: 2 });
  expect(failWrite).toHaveBeenCalledTimes(20);
  expect(log.warn.mock.calls).toEqual([
    ['adobe', 'agency recorder: prune failed (TypeError): odd'],
    ['adobe', 'agency recorder: recording failed (ENOSPC): full'],
  ]);
});

test('a page is recorded without stored passwords, unless it hangs, fails or shows earnings', async () => {
  openMemoryDatabase();
  storeSettings({ adobestock_sftp_pass: 's3cret' });
  const url = () => 'https://esp.gettyimages.com/sign-in';
  const earnings = {
    content: async () => '<p>$5,347.40',
    url: () => 'https://contributor.stock.adobe.com/en/insights/earnings',
  };
  await recordAgencyPage(earnings, { agency: 'adobe', step: LAST_PAGE });
  for (const content of [
    () => new Promise<string>(() => {}),
    () => Promise.reject(),
    async () => '<p>s3cret</p>',
  ]) {
    await recordAgencyPage({ content, url }, { agency: 'getty', step: 'upload-page' });
  }
  expect(await record()).toMatchObject([
    { variant: 'login-wall', request: { method: 'PAGE', path: '/sign-in' }, body: '<p></p>' },
  ]);
});
