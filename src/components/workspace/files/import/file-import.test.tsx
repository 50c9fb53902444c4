/*
 * Tests the import of files from the pick to the final report, with the real hook, dialogs and
 * upload code over an imitated server and request class. `Host` puts the hook and its dialogs on a
 * page and hands `pickFilesForImport` out to the tests; `openPicker` and `pick` drive it from
 * there. Tests steer the server through module variables such as `answer` and `duplicateSetting`,
 * then look at `uploads`, the page text and the recovery note in localStorage. `beforeEach`
 * restores the defaults, so a test must change them before it picks files.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, fireEvent, screen as page, render, renderHook, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactElement } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { refuse, serve } from '../../../../../tests/page/serve';
import { createQueryClient } from '../../../../lib/client/query-client';
import { endSignIn, signIn } from '../../../../lib/client/sign-in';
import { type UploadProgressEntry, uploadFiles } from '../../../../lib/files/upload';
import { initI18n } from '../../../../lib/text/i18n';
import { useCloseRequests } from '../../../shell/close-requests';
import { useIsMobileLayout } from '../../../shell/mobile-layout';
import { PICKER_RECOVERY_KEY } from '../../state/interrupted-pick';
import { startState } from '../../state/screen-state';
import { DuplicateImportDialog } from './DuplicateImportDialog';
import { useFileImport } from './file-import';
import { UploadProgressDialog } from './UploadProgressDialog';

initI18n();

interface Upload {
  names: string[];
  duplicateAction: FormDataEntryValue | null;
}

let duplicateSetting: string;
let mainPointer: 'coarse' | 'fine';
let uploads: Upload[];
/**
 * Has no default: a test that picks files on the server's machine must set it before it opens the
 * picker.
 */
let pickedPaths: string[];
let localImports: unknown[];
/** How many files were read again to see whether that goes. */
let readAgain: number;
/** How much of each upload has left, in halves. */
let sentParts: number;
/** Answers each upload. */
let answer: (names: string[]) => { status: number; body: object };
/**
 * Set by `Host` on each render, so a call goes to the function that knows the latest settings.
 */
let pickFiles: (folder: string) => Promise<void>;

/**
 * Stands in for XMLHttpRequest with just the members that these tests need. A status of 0 means,
 * as in a browser, that no response came.
 */
class UploadRequest {
  upload: { onprogress?: (event: object) => void } = {};
  onloadend = () => {};
  status = 0;
  responseText = '';
  open() {}
  /**
   * Gives the same value whatever header is asked for; together with the 401 it makes the client
   * ask for a new sign-in.
   */
  getResponseHeader = () => (this.status === 401 ? 'Bearer' : null);
  send(form: FormData) {
    const names = form.getAll('files').map((file) => (file as File).name);
    // Recorded before `answer` is called, so an answer can tell from `uploads.length` which
    // request it is dealing with.
    uploads.push({ names, duplicateAction: form.get('duplicateAction') });
    this.upload.onprogress?.({ lengthComputable: true, loaded: sentParts, total: 2 });
    const { status, body } = answer(names);
    Object.assign(this, { status, responseText: JSON.stringify(body) });
    // Reports the end in a later task, so that `send` has returned first, as with a real request.
    setTimeout(() => this.onloadend());
  }
}

/**
 * Makes a property descriptor, not a stream: each call of the method then builds a fresh stream,
 * which can be read once.
 */
const streamOf = (start: UnderlyingDefaultSource['start']) => ({
  value: () => new ReadableStream({ start }),
});
// The imitated browser has none.
Object.defineProperty(
  File.prototype,
  'stream',
  streamOf((stream) => {
    // `start` runs as soon as the stream is built, so this counts the calls of `stream()`. Closing
    // at once makes the file readable but empty.
    readAgain += 1;
    stream.close();
  }),
);

beforeEach(() => {
  duplicateSetting = 'rename';
  mainPointer = 'coarse';
  uploads = [];
  sentParts = 1;
  localImports = [];
  answer = (names) => ({ status: 200, body: { saved: names, skipped: [], errors: [] } });
  // A desktop app does not count as a local browser, so files take the upload path. Tests of the
  // copy on the same machine remove this stub.
  vi.stubGlobal('desktopAPI', { isDesktopApp: true });
  vi.stubGlobal('XMLHttpRequest', UploadRequest);
  // Matches the one query for the main pointer; with 'coarse', the import keeps a note while it
  // uploads.
  vi.stubGlobal('matchMedia', (query: string) => ({ matches: query === `(pointer: ${mainPointer})` }));
  serve({
    'GET /api/settings': () => ({ importDuplicateAction: duplicateSetting }),
    'GET /api/pick-files': () => ({ paths: pickedPaths }),
    'POST /api/files/import-local': (body) => {
      localImports.push(body);
      return { saved: [], skipped: [], errors: [] };
    },
    'POST /api/files/check-duplicates': ({ filenames }) => ({
      duplicates: (filenames as string[]).filter((name) => name.startsWith('old')),
    }),
    '*': () => ({}),
  });
});

afterEach(() => {
  vi.unstubAllGlobals();
  // A recovery note left behind would be found by the next test.
  localStorage.clear();
});

test('the picker names the videos that a browser does not take for such', async () => {
  const showOpenFilePicker = vi.fn(async (_options: unknown) => []);
  vi.stubGlobal('showOpenFilePicker', showOpenFilePicker);
  render(
    <QueryClientProvider client={createQueryClient()}>
      <Host />
    </QueryClientProvider>,
  );
  await pickFiles('/shoot');
  expect(showOpenFilePicker.mock.calls[0]?.[0]).toMatchObject({
    types: [{ accept: { 'video/*': expect.arrayContaining(['.mov', '.avi', '.mkv']) } }],
  });
});

test('an upload that comes after the end of the sign-in is sent again', async () => {
  const accept = answer;
  // The first request is already in `uploads` when it is answered, so length 1 means the first try
  // and its repeat gets the usual answer.
  answer = (names) => (uploads.length === 1 ? { status: 401, body: {} } : accept(names));
  const onProgress = vi.fn();
  // Not awaited yet: the upload cannot end before `endSignIn` below lets it go on.
  const sending = uploadFiles([new File(['x'], 'a.jpg')], '/photos', undefined, onProgress);
  await waitFor(() => expect(signIn.get().isAsked).toBe(true));
  endSignIn();
  await sending;
  expect(onProgress).toHaveBeenLastCalledWith([{ name: 'a.jpg', status: 'done', progress: 1 }]);
});

test('the browser asks before the page is left in the middle of an upload', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  renderHook(useCloseRequests);
  // `dispatchEvent` returns false when a listener has called `preventDefault`, which is how a page
  // makes the browser ask.
  const leave = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const sending = uploadFiles([new File(['x'], 'a.jpg')], '/photos', undefined, () => {});
  expect(leave()).toBe(false);
  await sending;
  expect(leave()).toBe(true);
});

function Host(): ReactElement {
  const { pickFilesForImport, uploadDialogProps, duplicateDialogProps, pickerInput } = useFileImport();
  pickFiles = pickFilesForImport;
  return (
    <>
      <UploadProgressDialog {...uploadDialogProps} />
      <DuplicateImportDialog {...duplicateDialogProps} />
      <input type="file" multiple data-testid="picker" {...pickerInput} />
    </>
  );
}

async function openPicker(): Promise<void> {
  const settingsRead = vi.fn();
  const queryClient = createQueryClient();
  // Watches the query cache for data that has arrived. Picking any sooner would go by the default
  // settings, not by `duplicateSetting`.
  queryClient.getQueryCache().subscribe(({ query }) => {
    if (query.state.dataUpdateCount > 0) settingsRead();
  });
  render(
    <QueryClientProvider client={queryClient}>
      <Host />
    </QueryClientProvider>,
  );
  await waitFor(() => expect(settingsRead).toHaveBeenCalled());
  await pickFiles('/photos');
}

async function pick(...names: string[]): Promise<void> {
  await openPicker();
  // The note is there while the picker is open. If it were missing, parsing the empty string would
  // throw and fail the test.
  expect(JSON.parse(localStorage.getItem(PICKER_RECOVERY_KEY) ?? '')).toMatchObject({ folder: '/photos' });
  const files = names.map((name) => new File(['x'], name));
  // These files have no MIME type, so the field's accept list is left out of account and the
  // handler gets whatever the test names.
  await userEvent.upload(page.getByTestId('picker'), files, { applyAccept: false });
}

const note = () => localStorage.getItem(PICKER_RECOVERY_KEY);

test('more files than a request may hold go in several, and one that fails does not stop the rest', async () => {
  // The first hundred names include 0.jpg and fail together. The second request reports one error
  // of its own, which makes 100 + 1 = 101; the third is told of names it did not send, and they
  // add nothing.
  answer = (names) =>
    names.includes('0.jpg')
      ? { status: 507, body: {} }
      : {
          status: 200,
          body: { saved: [], skipped: ['101.jpg'], errors: [{ file: '102.jpg', error: 'bad' }] },
        };
  await pick(...Array.from({ length: 205 }, (_, at) => `${at}.jpg`));
  await page.findByText('Upload done — 101 error(s)');
  expect(uploads.map(({ names }) => names.length)).toEqual([100, 100, 5]);
  expect(page.getAllByText('HTTP 507')).toHaveLength(100);
  expect(page.getAllByText('bad')).toHaveLength(1);
  await waitFor(() => expect(document.activeElement?.textContent).toBe('Close'));
});

test('large clips fill a request sooner, and one that is too large for any stops no other', async () => {
  // The size is overridden, as the files really hold one byte. The clip of 2049 MB gets an error
  // without being sent, while the one of 2048 MB still goes, in a request of its own.
  const clips = [1, 400, 2049, 400, 100, 2048].map((megabytes, at) =>
    Object.defineProperty(new File(['x'], `${at}.mov`), 'size', { value: megabytes * 1024 ** 2 }),
  );
  const onProgress = vi.fn();
  await uploadFiles(clips, '/photos', undefined, onProgress);
  expect(uploads.map(({ names }) => names)).toEqual([['0.mov', '1.mov'], ['3.mov', '4.mov'], ['5.mov']]);
  const results = (onProgress.mock.lastCall![0] as UploadProgressEntry[]).map(({ status }) => status);
  expect(results).toEqual(['done', 'done', 'error', 'done', 'done', 'done']);
});

test('taken names are asked about, and the answer means no others', async () => {
  duplicateSetting = 'ask';
  await pick('old.jpg', 'new.jpg', 'new.jpg');
  await page.findByText('1 file(s) already exist');
  // Nothing is sent while the question is open, and the note of the pick went when the files
  // arrived.
  expect([uploads, note()]).toEqual([[], null]);
  await userEvent.click(page.getByRole('button', { name: 'Skip All' }));
  await page.findByText('Upload complete — 1 skipped');
  await waitFor(() => expect(note()).toBeNull());
  expect(page.getAllByRole('listitem').map(({ textContent }) => textContent)).toEqual([
    'old.jpg',
    'new.jpg',
    'new.jpg',
  ]);
  // The page itself leaves out old.jpg and sends the rest with 'rename'. With 'skip', the server
  // could drop the second new.jpg.
  expect(uploads).toEqual([{ names: ['new.jpg', 'new.jpg'], duplicateAction: 'rename' }]);
});

test('an upload that the page did not live to see the end of is told of at the next start, however late', async () => {
  const notes: unknown[] = [];
  // Reads the note in the middle of the upload; `push` returns a number that merely fills the
  // body.
  answer = () => ({ status: 507, body: { count: notes.push(note()) } });
  await pick('a.jpg');
  await page.findByText('Upload done — 1 error(s)');
  // After an error the note stays until the dialog is closed, so that the failure is still told if
  // the page is lost before then.
  notes.push(note());
  await userEvent.click(page.getByRole('button', { name: 'Close' }));
  expect(note()).toBeNull();
  for (const left of notes) {
    localStorage.setItem(PICKER_RECOVERY_KEY, String(left));
    // An hour later. The note of an upload holds no time, unlike that of an open picker, and must
    // not expire.
    const start = startState(Date.now() + 3_600_000);
    expect(start).toMatchObject({ selectedFolder: '/photos', pickInterrupted: true, selectedAtPick: [] });
  }
});

test('a laptop with a touch screen keeps no note of an upload, which its next tab would find', async () => {
  mainPointer = 'fine';
  const notes: unknown[] = [];
  answer = () => ({ status: 507, body: { count: notes.push(note()) } });
  await pick('a.jpg');
  await page.findByText('Upload done — 1 error(s)');
  expect([...notes, note()]).toEqual([null, null]);
});

test('a line that is away for a moment costs what was on its way, not what follows', async () => {
  vi.useFakeTimers();
  // Registered at once, so that a failed expectation does not leave fake timers to the next test.
  onTestFinished(() => void vi.useRealTimers());
  const [accept, results] = [answer, vi.fn()];
  /** The server can be reached again after so many looks. */
  let looksLeft = 0;
  const look = vi.fn(() => {
    // The count falls with each look: from 3, three looks fail and the fourth is answered. A
    // refusal will do as an answer, since it shows that the server is there.
    if (looksLeft-- > 0) throw new TypeError('Failed to fetch');
    return refuse(401, 'Unauthorized');
  });
  serve({ '*': look });
  const files = ['a', 'b', 'c', 'd'].map((name) => new File(['x'], name));
  // Uploads the four files one per request, loses those in `lost`, and returns the results with
  // the number of looks. `ms` has to cover the whole upload, or `lastCall` would still hold the
  // run before.
  const send = async (lost: string[], looks: number, ms: number) => {
    looksLeft = looks;
    look.mockClear();
    uploads = [];
    readAgain = 0;
    answer = (names) => (lost.includes(names[0]!) ? { status: 0, body: {} } : accept(names));
    // Awaiting here would hang, because the fake clock moves only on the next line.
    void uploadFiles(files, '/photos', undefined, () => {}, 1).then(results);
    await vi.advanceTimersByTimeAsync(ms);
    const [entries] = results.mock.lastCall as [UploadProgressEntry[]];
    // Holds for all three runs: a lost file is not sent twice, and those after it still get their
    // turn.
    expect(uploads.flatMap(({ names }) => names)).toEqual(['a', 'b', 'c', 'd']);
    return [entries.map(({ status }) => status).join(' '), look.mock.calls.length];
  };
  expect(await send(['b'], 3, 6500)).toEqual(['done error done done', 4]);
  // As from a card that was pulled: the server is there.
  expect(await send(['a', 'b', 'd'], 0, 500)).toEqual(['error error done error', 2]);
  // In vain, once.
  expect(await send(['a', 'b', 'c', 'd'], 100, 61_000)).toEqual(['error error error error', 30]);
  // `send` sets the count to 0, so this is about the last run alone.
  expect(readAgain).toBe(1);
});

test('a photo that cannot be read holds up none of the others', async () => {
  const accept = answer;
  const [a, damaged, c] = ['a', 'damaged', 'c'].map((name) => new File(['x'], name));
  const badSpot = streamOf((stream) => stream.error(new Error('The requested file could not be read')));
  // Defined on this one file, which hides the shared method; a plain assignment would throw,
  // because the property on the prototype is not writable.
  Object.defineProperty(damaged, 'stream', badSpot);
  answer = (names) => (names.includes('damaged') ? { status: 0, body: {} } : accept(names));
  const entries = await uploadFiles([a!, damaged!, c!], '/photos', undefined, () => {});
  // The first request breaks off halfway, the files are read again, and the two that can be read
  // go in a second one.
  expect(uploads.map(({ names }) => names)).toEqual([
    ['a', 'damaged', 'c'],
    ['a', 'c'],
  ]);
  expect(entries.map(({ status }) => status)).toEqual(['done', 'error', 'done']);
  expect(entries[1]?.error).toMatch(/^This file cannot be read/);

  // What was sent whole may have arrived, also if its card is gone since.
  uploads = [];
  answer = () => ({ status: 0, body: {} });
  // Two halves of 2 are the whole request. It is not repeated, and the damaged file gets the plain
  // network error, not the one about reading.
  sentParts = 2;
  const [lost] = await uploadFiles([damaged!, c!], '/photos', undefined, () => {});
  expect([uploads.length, lost?.error]).toEqual([1, 'network error']);
});

// The number says how often the hint must appear. The first name is in capitals to show that case
// does not matter.
test.each([
  ['IMG_1.HEIC', 1],
  ['logo.eps', 1],
  ['b.jpg', 0],
])('who sends HEIC photos or vector files is told that they are not shown (%s)', async (name, notes) => {
  await pick('a.jpg', name);
  await page.findByText('Upload complete');
  const note = 'HEIC photos and vector files are not shown: save them as JPEG first.';
  expect(page.queryAllByText(note)).toHaveLength(notes);
});

// Names that begin with 'old' are taken. In the last case skipping leaves nothing to copy, so no
// request may go out.
test.each([
  { answer: 'Rename All', picked: ['old', 'new'], sent: ['old', 'new'], end: 'Upload complete' },
  { answer: 'Skip All', picked: ['old', 'new'], sent: ['new'], end: 'Upload complete — 1 skipped' },
  { answer: 'Skip All', picked: ['old'], sent: [], end: 'Upload complete — 1 skipped' },
])(
  'files on this computer are asked about, too: $answer for $picked',
  async ({ answer, picked, sent, end }) => {
    duplicateSetting = 'ask';
    vi.stubGlobal('desktopAPI', undefined);
    const pathsOf = (names: string[]) => names.map((name) => `/card/${name}.jpg`);
    pickedPaths = pathsOf(picked);
    await openPicker();
    await userEvent.click(await page.findByRole('button', { name: answer }));
    await page.findByText(end);
    // The page has done the skipping by now, so even after 'Skip All' the request says 'rename'.
    const request = { paths: pathsOf(sent), destination: '/photos', duplicateAction: 'rename' };
    expect(localImports).toEqual(sent.length > 0 ? [request] : []);
  },
);

test('a computer without a file picker leaves the choice to the browser', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  // Replaces the whole server of `beforeEach`. The settings come back empty, so their defaults
  // apply.
  serve({ 'GET /api/pick-files': () => ({ paths: [], hasPicker: false }), '*': () => ({}) });
  await pick('new.jpg');
  await page.findByText('Upload complete');
  expect(uploads).toMatchObject([{ names: ['new.jpg'] }]);
});

test('a cancelled question uploads nothing', async () => {
  duplicateSetting = 'ask';
  await pick('old.jpg');
  await userEvent.click(await page.findByRole('button', { name: 'Cancel' }));
  await waitFor(() => expect(page.queryByRole('dialog')).toBeNull());
  // The upload never began, so it wrote no note either.
  expect([uploads, note()]).toEqual([[], null]);
});

test('a cancelled file picker does not count as interrupted', async () => {
  await openPicker();
  // The hook listens for this event on the element itself, since React does not pass it on for a
  // file field.
  fireEvent(page.getByTestId('picker'), new Event('cancel', { bubbles: true }));
  expect(localStorage.getItem(PICKER_RECOVERY_KEY)).toBeNull();
});

test('a turned phone keeps its layout until the import is over', async () => {
  duplicateSetting = 'ask';
  // The width is read on resize, so it is stubbed before the event; `act` lets React apply the
  // change before the test goes on.
  const turnTo = (width: number) => {
    vi.stubGlobal('innerWidth', width);
    act(() => void fireEvent(window, new Event('resize')));
  };
  const isMobile = renderHook(useIsMobileLayout).result;
  turnTo(390);
  await openPicker();
  turnTo(844);
  expect(isMobile.current).toBe(true);
  fireEvent(page.getByTestId('picker'), new Event('cancel', { bubbles: true }));
  await waitFor(() => expect(isMobile.current).toBe(false));

  turnTo(390);
  await pickFiles('/photos');
  fireEvent.change(page.getByTestId('picker'), { target: { files: [new File(['x'], 'old.jpg')] } });
  // The question about names that are taken is still on its way.
  turnTo(844);
  await userEvent.click(await page.findByRole('button', { name: 'Rename All' }));
  await page.findByText('Upload complete');
  // The upload is over but its dialog is open, which still counts as importing; closing it lets
  // the layout follow the width.
  expect(isMobile.current).toBe(true);
  await userEvent.click(page.getByRole('button', { name: 'Close' }));
  await waitFor(() => expect(isMobile.current).toBe(false));
});
