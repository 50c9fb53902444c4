/*
 * Drives the edits of one photo from typing to storage against a fake server, and checks both
 * ends: what the server has stored and what the query cache shows. A test types with editFile or
 * typeKeyword, sends with saveEdits, a flush or the call for a leaving page, and often holds the
 * requests so that it can answer them late, in another order or with an error. Drafts are found by
 * path and outlive a query client, so the hooks load the record before typing and flush what is
 * left afterwards. The later groups cover retries on fake timers and a path that another photo has
 * taken over.
 */
import { QueryClient } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { EffectiveMetadata } from '../../../common/library/records';
import { EMPTY_RECORD, startFakeServer } from '../../../tests/page/fake-server';
import { isFileGone, metadataQuery } from '../../lib/files/stored-metadata';
import { notify } from '../../lib/shell/toast';
import { initI18n } from '../../lib/text/i18n';
import { taskStore } from '../tasks/task-store';
import {
  countUnsavedFiles,
  dropEdits,
  editFile,
  finishEdits,
  flushPendingEdits,
  saveEdits,
  sendPendingEditsAndLeave,
  typeKeyword,
  usePendingEdits,
} from './pending-edits';

// The notice about lost texts is built from translations, and one test compares its wording.
initI18n();

const A = '/shoot/a.jpg';
/**
 * The error body for a drive that is away. Unlike a photo that is gone, this failure keeps the
 * edits and schedules a retry.
 */
const UNPLUGGED = { error: { code: 'folders.sourceUnavailable', root: '/shoot', state: 'missing' } };

let server: ReturnType<typeof startFakeServer>;
let queryClient: QueryClient;

beforeEach(async () => {
  server = startFakeServer({ [A]: { title: 'old', keywords: ['sea'] } });
  queryClient = new QueryClient();
  // editFile does nothing for a path without a loaded record or a known draft, so the record has
  // to be in the cache before a test types.
  await queryClient.fetchQuery(metadataQuery(A));
});

// A draft left over would be found by the next test, which uses the same path. Holding ends first,
// so that the saves this flush starts are not held back as well.
afterEach(async () => {
  server.hold(() => false);
  await flushPendingEdits();
  vi.unstubAllGlobals();
});

/**
 * The stored record as the cache has it, without the pending edits that the editor lays over it.
 */
const shown = () => queryClient.getQueryData(metadataQuery(A).queryKey);
/**
 * Reads still get through; only saves wait for the test to answer them.
 */
const holdSaves = () => server.hold((method) => method === 'PUT');

describe('edits of one file', () => {
  // The second save goes out while the first is unanswered. The third call finds nothing new and
  // joins the running save, which is why two requests are expected and not three.
  it('sends a change that takes back one still on its way', async () => {
    holdSaves();
    editFile(queryClient, A, { editorial: true });
    void saveEdits(A);
    editFile(queryClient, A, { editorial: false });
    void saveEdits(A);
    void saveEdits(A);
    expect(server.saves().map(({ body }) => body.editorial)).toEqual([true, false]);
    for (const save of server.saves()) await save.answer();
    expect(server.stored.get(A)?.editorial).toBe(false);
    expect(shown()?.editorial).toBe(false);
  });

  it('writes the newest values again when an older save overtook them', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'first' });
    void saveEdits(A);
    editFile(queryClient, A, { title: 'second' });
    void saveEdits(A);
    const [first, second] = server.saves();
    // Answered first, the newer save sets the draft's storedAt to its own sentAt. When the older
    // one then settles, its sentAt is lower, so its record is kept out of the cache and the edits
    // are sent a third time.
    await second?.answer();
    await first?.answer();
    expect(server.stored.get(A)?.title).toBe('first');
    expect(shown()?.title).toBe('second');
    await server.saves()[2]?.answer();
    expect(server.stored.get(A)?.title).toBe('second');
  });

  it('leaves alone what another page has written since the file was read', async () => {
    // The cache still holds the record without these changes, so a save that wrote back all the
    // fields it knows would wipe them out.
    server.stored.set(A, {
      ...server.stored.get(A)!,
      description: 'typed elsewhere',
      keywords: ['sea', 'sky'],
    });
    editFile(queryClient, A, { title: 'new' });
    expect(await flushPendingEdits()).toBe(true);
    expect(shown()).toMatchObject({ title: 'new', description: 'typed elsewhere', keywords: ['sea', 'sky'] });
    expect(server.stored.get(A)).toEqual(shown());
  });

  it('adds and removes keywords in what others have made of the list, whichever of its saves arrives', async () => {
    holdSaves();
    const write = (...keywords: string[]) => {
      editFile(queryClient, A, { keywords });
      void saveEdits(A);
    };
    write('sea', 'sky');
    write('sea', 'sky', 'tram');
    write('sky', 'tram');
    const [first, second, third] = server.saves();
    // The page's edits amount to removing "sea" and adding "sky" and "tram". Applied to this list,
    // they must leave "from the phone" in place.
    server.stored.set(A, { ...server.stored.get(A)!, keywords: ['sea', 'from the phone'] });
    await second?.answer();
    await first?.answer();
    await third?.answer();
    // The first save was overtaken by the second, and settling it has sent a further one.
    for (const save of server.saves().slice(3)) await save.answer();
    expect(server.stored.get(A)?.keywords).toEqual(['from the phone', 'sky', 'tram']);
    expect(shown()?.keywords).toEqual(['from the phone', 'sky', 'tram']);

    // Typed while a save ran that brought a keyword of others along.
    write('from the phone', 'sky', 'tram', 'a');
    // Only the order changes here, while the running save is about to return "new", which this
    // list does not know. The typed order wins and "new" ends up last.
    editFile(queryClient, A, { keywords: ['sky', 'from the phone', 'tram', 'a'] });
    server.stored.set(A, { ...server.stored.get(A)!, keywords: ['from the phone', 'sky', 'tram', 'new'] });
    await server.saves().at(-1)?.answer();
    server.hold(() => false);
    await saveEdits(A);
    expect(server.stored.get(A)?.keywords).toEqual(['sky', 'from the phone', 'tram', 'a', 'new']);
  });

  it('is not undone by a read that began before the save', async () => {
    server.hold(() => true);
    const reading = queryClient.refetchQueries({ queryKey: ['metadata', A] });
    editFile(queryClient, A, { title: 'new' });
    void saveEdits(A);
    await server.saves()[0]?.answer();
    // This read would bring back the title "old". Settling the save cancelled the reads of the
    // path before it wrote its record to the cache, so the late answer has no effect.
    await server.requests.findLast(({ method }) => method === 'GET')?.answer();
    await reading;
    expect(shown()?.title).toBe('new');
  });

  it('reads again what others have saved while its own save was on its way', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'new' });
    void saveEdits(A);
    // Nothing observes the query, so this marks it as outdated without reading it. Writing the
    // save's record into the cache clears that mark, so settle looks at it beforehand and sets it
    // again.
    await queryClient.invalidateQueries({ queryKey: ['metadata', A] });
    await server.saves()[0]?.answer();
    expect(shown()?.title).toBe('new');
    expect(queryClient.getQueryState(metadataQuery(A).queryKey)?.isInvalidated).toBe(true);
  });

  it('keeps what was edited while its save failed or ran, and sends it with the next one', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'new' });
    const failing = saveEdits(A);
    // Typed after the first save was sent, so only the second carries it, together with the title
    // that failed. "newer" in turn misses the second save and is left for the flush.
    editFile(queryClient, A, { country: 'Portugal' });
    await server.saves()[0]?.answer(500, { error: { code: 'metadata.saveFailed', message: 'no' } });
    expect((await failing)?.message).toBe('no');
    void saveEdits(A);
    editFile(queryClient, A, { title: 'newer' });
    await server.saves()[1]?.answer();
    expect(server.stored.get(A)).toMatchObject({ title: 'new', country: 'Portugal' });
    server.hold(() => false);
    expect(await flushPendingEdits()).toBe(true);
    expect(server.stored.get(A)).toMatchObject({ title: 'newer', country: 'Portugal' });
  });

  it('forgets what was typed and taken back, so that it hides nothing later', async () => {
    editFile(queryClient, A, { title: 'x' });
    editFile(queryClient, A, { title: 'old' });
    // With nothing to send and no save running, saveEdits empties the draft's values. A title kept
    // there would cover the one that another window writes next.
    await saveEdits(A);
    expect(server.saves()).toEqual([]);
    server.stored.set(A, { ...server.stored.get(A)!, title: 'from another window' });
    editFile(queryClient, A, { country: 'Portugal' });
    await saveEdits(A);
    expect(server.stored.get(A)).toMatchObject({ title: 'from another window', country: 'Portugal' });
  });

  it('sends the same text again for a file that did not take it, and a mark once', async () => {
    // With this mark on the record, typing the title it already has still counts as an edit.
    server.stored.set(A, { ...server.stored.get(A)!, isUnwritten: true });
    await queryClient.refetchQueries({ queryKey: ['metadata', A] });
    holdSaves();
    for (const edit of [{ title: 'old' }, { editorial: true }]) {
      editFile(queryClient, A, edit);
      void saveEdits(A);
      // The second call joins the running save, and the one after the answer finds nothing left to
      // send, so each of the two edits makes one request.
      void saveEdits(A);
      await server.saves().at(-1)?.answer();
      void saveEdits(A);
    }
    expect(server.saves().map(({ body }) => body.edited)).toEqual([['title'], ['editorial']]);

    editFile(queryClient, A, { mature: true });
    void saveEdits(A);
    // Typed while the save of "mature" is unanswered, so the next save names both fields.
    editFile(queryClient, A, { title: 'old' });
    const isStored = flushPendingEdits();
    for (const save of server.saves().slice(2)) await save.answer();
    expect([await isStored, server.saves()[3]?.body.edited]).toEqual([true, ['mature', 'title']]);
  });

  it('adds the keyword that still stands in the entry, before the window closes and when the page goes', async () => {
    // The text is split at the full-width and the ideographic comma, and "sea" is not added twice
    // because the list has it already.
    typeKeyword(queryClient, A, 'sea， 日落、beach');
    sendPendingEditsAndLeave();
    expect(server.saves()[0]?.body.keywords).toEqual(['sea', '日落', 'beach']);
    // Sending for a leaving page does not change the draft, so the keyword is still in the entry
    // for finishEdits to take up.
    await finishEdits(A);
    expect(server.stored.get(A)?.keywords).toEqual(['sea', '日落', 'beach']);
  });

  it('sends what waits and what is on its way once more when the page goes', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'typed' });
    sendPendingEditsAndLeave();
    void saveEdits(A);
    // Nothing is unsent by now, but a running save may be cut off with the page, so its values go
    // again. That makes three requests: one from each leave call and one from saveEdits.
    sendPendingEditsAndLeave();
    const sent = server.saves();
    for (const save of sent) await save.answer();
    expect(sent.map(({ body }) => body.title)).toEqual(['typed', 'typed', 'typed']);
  });

  it('stores the keyword that still stands in the entry when everything typed is to be stored', async () => {
    typeKeyword(queryClient, A, 'tram');
    // The flush finishes each draft first, which turns the text in the entry into a keyword edit
    // before anything is sent.
    expect(await flushPendingEdits()).toBe(true);
    expect(server.stored.get(A)?.keywords).toEqual(['sea', 'tram']);
  });
});

describe('a save that failed', () => {
  // Only the timer functions that the retries use are replaced.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
  afterEach(() => void vi.useRealTimers());

  it('tries again by itself when the drive was away, but never over what others wrote since', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'typed', country: 'Spain' });
    const flushed = flushPendingEdits();
    await server.saves()[0]?.answer(503, UNPLUGGED);
    expect(await flushed).toBe(false);
    // Stands for others having written the country in the meantime. The retry must then carry the
    // title alone, with the country back at its stored empty value.
    dropEdits([A], ['country']);
    server.hold(() => false);
    // The first wait: 15,000 ms times 2 to the power of 0 earlier failures.
    await vi.advanceTimersByTimeAsync(15_000);
    expect(server.saves()[1]?.body).toMatchObject({ title: 'typed', country: '' });
  });

  it('is tried again where the photo cannot be read at its path any more', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'typed' });
    const saved = saveEdits(A);
    await server.saves()[0]?.answer(503);
    await saved;
    // Marks the record as outdated without reading it, which makes the retry read before it saves.
    await queryClient.invalidateQueries({ queryKey: ['metadata', A], refetchType: 'none' });
    server.hold(() => true);
    await vi.advanceTimersByTimeAsync(15_000);
    // A failed read does not stop the retry; the save follows, since only the server can tell
    // where the photo is now.
    await server.requests.findLast(({ method }) => method === 'GET')?.answer(500);
    expect(server.saves()).toHaveLength(2);
    await server.saves()[1]?.answer();
  });

  it('ends with the photo, and shows the text that is lost', async () => {
    const said = vi.spyOn(notify, 'error').mockImplementation(() => {});
    holdSaves();
    editFile(queryClient, A, { title: 'typed', editorial: true });
    typeKeyword(queryClient, A, 'tram');
    const saved = saveEdits(A);
    await server.saves()[0]?.answer(410, { error: { code: 'metadata.fileGone' } });
    expect(isFileGone(await saved)).toBe(true);
    // Twice the longest wait between retries, so a scheduled one would have shown up as a second
    // save.
    await vi.advanceTimersByTimeAsync(600_000);
    // It counts as unsaved for as long as it is shown.
    expect([server.saves().length, countUnsavedFiles()]).toEqual([1, 1]);
    // The lost text includes the keyword that was still in the entry. The editorial mark is left
    // out, as the notice lists text fields only.
    expect(said).toHaveBeenCalledExactlyOnceWith(
      expect.stringMatching(/^a.jpg: .* no longer there/),
      expect.objectContaining({ description: 'Title: typed\nKeywords: sea, tram' }),
    );
    // The spy shows no notice, so the test dismisses it by hand. That removes its entry from the
    // lost texts and brings the count to 0.
    said.mock.lastCall?.[1]?.onDismiss?.({ id: '' });
    expect(countUnsavedFiles()).toBe(0);
  });

  it('never saves half a word because an earlier save had failed', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'Har' });
    const saved = saveEdits(A);
    await server.saves()[0]?.answer(500);
    await saved;
    server.hold(() => false);
    await saveEdits(A);
    editFile(queryClient, A, { title: 'Harbo' });
    // Well past the 15 seconds after which the failed save was due again. The save that succeeded
    // since has cleared that timer, so the unfinished "Harbo" stays unsent.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.stored.get(A)?.title).toBe('Har');
  });

  it('takes no failure of a save to heart that a newer one has made good', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'Har' });
    const stuck = saveEdits(A);
    editFile(queryClient, A, { country: 'Spain' });
    void saveEdits(A);
    const [first, second] = server.saves();
    await second?.answer();
    // The second save was sent later and stored this title too, so the failure resolves to null
    // and starts no retry.
    await first?.answer(500);
    expect(await stuck).toBeNull();
    server.hold(() => false);
    editFile(queryClient, A, { title: 'Harbo' });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.stored.get(A)).toMatchObject({ title: 'Har', country: 'Spain' });
  });

  it('does not try again what was taken back after its save had failed', async () => {
    holdSaves();
    editFile(queryClient, A, { title: 'Har' });
    const saved = saveEdits(A);
    await server.saves()[0]?.answer(500);
    await saved;
    server.hold(() => false);
    editFile(queryClient, A, { title: 'old' });
    await saveEdits(A);
    // Half typed when the retry of "Har" would fall due; neither of the two may reach the file.
    editFile(queryClient, A, { title: 'Harbo' });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.stored.get(A)?.title).toBe('old');
  });

  it('tries no save again while the AI has the file, and keeps what the AI wrote', async () => {
    holdSaves();
    editFile(queryClient, A, { country: 'Portugal' });
    const saved = saveEdits(A);
    await server.saves()[0]?.answer(503, UNPLUGGED);
    await saved;
    server.hold(() => false);
    // While this task has the file, a retry that falls due sets itself another 15 seconds instead
    // of saving.
    taskStore.set({
      tasks: [
        { id: '1', type: 'ai', folder: '/', files: [A], pipelineOptions: {}, status: 'running', logs: [] },
      ],
    });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.saves()).toHaveLength(1);
    // A retry that has waited for the AI reads the record again before it saves, and its edit
    // concerns the country only, so this title survives.
    server.stored.set(A, { ...server.stored.get(A)!, title: 'by the AI' });
    taskStore.set({ tasks: [] });
    await vi.advanceTimersByTimeAsync(15_000);
    // The retry first reads and then saves, and advancing the timers does not wait for both to
    // end.
    await vi.waitFor(
      () => expect(server.stored.get(A)).toMatchObject({ title: 'by the AI', country: 'Portugal' }),
      20_000,
    );
  });
});

describe('edits of a photo that has left its path', () => {
  // The record's number tells apart two photos that hold the same path one after the other.
  const [LEFT, COME] = [1, 9];
  const photo = (title: string, number: number) => ({ ...EMPTY_RECORD, title, keywords: ['sea'], number });
  // Puts a record into the cache as if it had been read, without a request.
  const show = (record: EffectiveMetadata) => queryClient.setQueryData(metadataQuery(A).queryKey, record);
  const sent = () => server.saves().map(({ body }) => [body.title, body.number, body.edited]);

  beforeEach(() => {
    show(photo('old', LEFT));
    holdSaves();
  });

  it('stay apart from those of the photo that has come there', async () => {
    editFile(queryClient, A, { title: 'For the one that left' });
    typeKeyword(queryClient, A, 'tram');
    void saveEdits(A);
    show(photo('new', COME));
    // Typing finds a draft that belongs to another photo. It is set apart and finished, which
    // turns "tram" into a keyword and sends the second save under the old number; the new title
    // starts a draft of its own.
    editFile(queryClient, A, { title: 'For the other' });
    void saveEdits(A);
    expect(sent()).toEqual([
      ['For the one that left', LEFT, ['title']],
      ['For the one that left', LEFT, ['title', 'keywordChange']],
      ['For the other', COME, ['title']],
    ]);
    for (const save of server.saves().slice(0, 2)) {
      // The answer names a new path and has number 1, while the cache shows number 9 here, so the
      // record is not put into the cache.
      await save.answer(200, { ...photo('For the one that left', LEFT), movedTo: '/shoot/b.jpg' });
    }
    expect(shown()?.title).toBe('new');
    await server.saves()[2]?.answer(200, photo('For the other', COME));
    expect(shown()?.title).toBe('For the other');
    expect(countUnsavedFiles()).toBe(0);
  });

  it('are not shown for the photo that has come there', () => {
    editFile(queryClient, A, { title: 'For the one that left' });
    show(photo('new', COME));
    // The draft still exists, but it is not of the record passed in, so the hook reports nothing
    // pending.
    expect(renderHook(() => usePendingEdits(A, shown())).result.current.values).toEqual({});
  });

  it('are sent also when the other one has the same text', async () => {
    editFile(queryClient, A, { title: 'Harbour' });
    show(photo('Harbour', COME));
    // What needs sending is judged by the draft's own record, titled "old", and not by the photo
    // now shown, whose title happens to match.
    void saveEdits(A);
    expect(sent()).toEqual([['Harbour', LEFT, ['title']]]);
    await server.saves()[0]?.answer(200, { ...photo('Harbour', LEFT), movedTo: '/shoot/b.jpg' });
  });
});
