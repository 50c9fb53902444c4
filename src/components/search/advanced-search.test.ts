import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WorkspaceListEntry } from '../../../common/library/records';
import { serve } from '../../../tests/page/serve';
import { SourceUnavailableError } from '../../lib/files/sources';
import { announceSaved } from '../../lib/files/stored-metadata';
import { type AdvancedSearch, createAdvancedSearch } from './advanced-search';

let tellStatus: (event: { type: string; folder?: string; paths?: string[] }) => void;
let resume = () => {};
vi.mock('../../lib/client/event-bus', () => ({
  subscribeServerEvents: (_: string, listener: typeof tellStatus) => {
    tellStatus = listener;
    return () => {};
  },
  onServerEventsResumed: (listener: typeof resume) => {
    resume = listener;
    return () => {};
  },
}));

interface Request {
  route: string;
  body: Record<string, unknown>;
  answer: (body: unknown, status?: number) => Promise<void>;
}
/** Requests wait here until the test answers them, in whatever order it likes. */
let requests: Request[];
const asked = (route: string) => requests.filter((request) => request.route === route);

let search: AdvancedSearch;
let unfollow: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  requests = [];
  serve({
    '*': (body, url, { signal }) =>
      new Promise<Response>((resolve, reject) => {
        signal?.addEventListener('abort', () => reject(new DOMException('Aborted', 'AbortError')));
        const answer = async (answerBody: unknown, status = 200) => {
          const text = typeof answerBody === 'string' ? answerBody : JSON.stringify(answerBody);
          resolve(new Response(text, { status }));
          await vi.advanceTimersByTimeAsync(0);
        };
        requests.push({ route: url.pathname.split('/').at(-1)!, body, answer });
      }),
  });
  const workspaces = [{ path: '/p' }] as WorkspaceListEntry[];
  search = createAdvancedSearch(() => ({ workspaces, folderFlags: {} }));
  unfollow = search.follow();
});

afterEach(() => {
  unfollow();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const listOf = (...paths: string[]) => ({
  paths,
  folderGroups: [{ folder: '/p', count: paths.length, contentType: 'default' }],
  total: paths.length,
});
const recordsOf = ({ body }: Request, title: string) => ({
  enriched: (body.paths as string[]).map((path) => ({ path, title })),
});

async function find(...paths: string[]): Promise<void> {
  search.searchWithQuery('jpg');
  await asked('list')
    .at(-1)!
    .answer(listOf(...paths));
}
const titleOf = (path: string) => search.get().details.get(path)?.title;

it('does not ask without a query or a filter', () => {
  search.setFilters({ query: '  ', folder: '' });
  search.search();
  expect(requests).toEqual([]);
  search.setFilters({ folderScope: ['/p'] });
  search.search();
  expect(asked('list')[0]!.body).toMatchObject({ query: '  ', folderPaths: ['/p'] });
});

it('finds nothing, not everything, when no workspace has the chosen content type', () => {
  search.setFilters({ folder: 'type:ai' });
  search.search();
  expect(asked('list')[0]!.body.folderPaths).toEqual([]);
});

it('shows the answer to the last question only', async () => {
  search.searchWithQuery('old');
  search.searchWithQuery('new');
  await asked('list')[1]!.answer(listOf('/p/new.jpg'));
  await asked('list')[0]!.answer(listOf('/p/old.jpg'));
  expect(search.get()).toMatchObject({ hits: { paths: ['/p/new.jpg'] }, isLoading: false, error: null });
});

it.each([
  ['<html><pre>Bad  gateway</pre></html>', '502 Error — Bad gateway'],
  [{ error: { code: 'x', message: 'The "index" is locked' } }, '502 Error — The "index" is locked'],
  ['', '502 Error'],
])('says why a search failed', async (body, message) => {
  await find('/p/a.jpg');
  search.refresh();
  await asked('list')[1]!.answer(body, 502);
  expect(search.get()).toMatchObject({ error: message, hits: { paths: [] }, isLoading: false });
});

it('stays empty once it was cleared, whatever was still running or happens later', async () => {
  search.setAutoRefresh(true);
  await find('/p/a.jpg');
  search.refresh();
  search.clearResults();
  await asked('list')[1]!.answer(listOf('/p/a.jpg'));
  tellStatus({ type: 'status:changed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(search.get()).toMatchObject({ hits: { paths: [] }, isLoading: false });
  expect(asked('list')).toHaveLength(2);
});

it('refreshes once for a burst of changes, or says that the results are old', async () => {
  await find('/p/a.jpg');
  tellStatus({ type: 'approval:changed' });
  tellStatus({ type: 'something else' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(search.get().isStale).toBe(true);
  expect(asked('list')).toHaveLength(1);

  search.setAutoRefresh(true);
  tellStatus({ type: 'status:changed' });
  tellStatus({ type: 'status:changed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked('list')).toHaveLength(2);
  await asked('list')[1]!.answer(listOf('/p/b.jpg'));
  expect(search.get()).toMatchObject({ isStale: false, hits: { paths: ['/p/b.jpg'] } });
});

it('looks again when something changes after it has found nothing', async () => {
  search.setAutoRefresh(true);
  tellStatus({ type: 'status:changed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked('list')).toEqual([]);
  await find();
  tellStatus({ type: 'status:changed' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(search.get()).toMatchObject({ isLoading: true, hasSearched: true });
  await asked('list')[1]!.answer(listOf('/p/new.jpg'));
  expect(search.get().hits.paths).toEqual(['/p/new.jpg']);
});

it('takes hits for old when files changed while it searched, and searches again when they were renamed', async () => {
  search.searchWithQuery('jpg');
  tellStatus({ type: 'status:changed' });
  search.refreshSoon();
  await vi.advanceTimersByTimeAsync(1000);
  await asked('list')[0]!.answer(listOf('/p/old.jpg'));
  expect(search.get().isStale).toBe(true);
  await vi.advanceTimersByTimeAsync(1000);
  await asked('list')[1]!.answer(listOf('/p/renamed.jpg'));
  expect(search.get()).toMatchObject({ isStale: false, hits: { paths: ['/p/renamed.jpg'] } });
});

it('leaves the user on the same page when hits that were renamed are found again', async () => {
  const paths = Array.from({ length: 501 }, (_, at) => `/p/${at}.jpg`);
  await find(...paths);
  search.setRenderPageSize(500);
  search.goToPage(2);
  search.refreshSoon();
  await vi.advanceTimersByTimeAsync(1000);
  await asked('list')[1]!.answer(listOf(...paths.with(500, '/p/renamed.jpg')));
  expect(search.get()).toMatchObject({
    renderPage: 2,
    hits: { paths: expect.arrayContaining(['/p/renamed.jpg']) },
  });
});

it('reads the details of what is in view, also of rows that were passed quickly before', async () => {
  await find('/p/a.jpg', '/p/b.jpg', '/p/c.jpg');
  search.want(['/p/a.jpg']);
  await vi.advanceTimersByTimeAsync(100);
  search.want(['/p/b.jpg']);
  search.want(['/p/c.jpg']);
  await vi.advanceTimersByTimeAsync(100);
  await asked('enrich')[0]!.answer(recordsOf(asked('enrich')[0]!, 'first'));
  await asked('enrich')[1]!.answer(recordsOf(asked('enrich')[1]!, 'second'));
  search.want(['/p/a.jpg', '/p/b.jpg']);
  await vi.advanceTimersByTimeAsync(100);
  expect(asked('enrich').map(({ body }) => body.paths)).toEqual([['/p/a.jpg'], ['/p/c.jpg'], ['/p/b.jpg']]);
  expect(['a', 'b', 'c'].map((name) => titleOf(`/p/${name}.jpg`))).toEqual(['first', undefined, 'second']);
});

it('marks files whose details cannot be read, and does not ask for them again and again', async () => {
  await find('/p/a.jpg');
  search.want(['/p/a.jpg']);
  await vi.advanceTimersByTimeAsync(100);
  await asked('enrich')[0]!.answer({}, 500);
  await vi.advanceTimersByTimeAsync(1000);
  expect(search.get().unreadable).toEqual(new Set(['/p/a.jpg']));
  expect(asked('enrich')).toHaveLength(1);
});

it('shows what was saved, though an older record arrives after it', async () => {
  await find('/p/a.jpg', '/p/b.jpg');
  search.want(['/p/a.jpg', '/p/b.jpg']);
  await vi.advanceTimersByTimeAsync(100);
  announceSaved(new QueryClient(), ['/p/a.jpg']);
  const [first, reread] = asked('enrich') as [Request, Request];
  expect(reread.body.paths).toEqual(['/p/a.jpg']);
  await reread.answer(recordsOf(reread, 'saved'));
  await first.answer(recordsOf(first, 'old'));
  expect([titleOf('/p/a.jpg'), titleOf('/p/b.jpg')]).toEqual(['saved', 'old']);
});

it('reads a hit again that has been submitted, without a new search', async () => {
  await find('/p/a.jpg', '/p/b.jpg');
  tellStatus({ type: 'status:changed', paths: ['/p/b.jpg', '/q/other.jpg'] });
  expect(asked('enrich').map(({ body }) => body.paths)).toEqual([['/p/b.jpg']]);
  expect(asked('list')).toHaveLength(1);
});

it('reads again what it shows once the connection is back, for of the time without it nobody tells', async () => {
  await find('/p/a.jpg');
  search.want(['/p/a.jpg']);
  await vi.advanceTimersByTimeAsync(0);
  const [first] = asked('enrich') as [Request];
  await first.answer(recordsOf(first, 'old'));
  resume();
  expect(asked('enrich').map(({ body }) => body.paths)).toEqual([['/p/a.jpg'], ['/p/a.jpg']]);
});

it('reads a file again that was saved while the list was on its way', async () => {
  await find('/p/a.jpg');
  search.refresh();
  announceSaved(new QueryClient(), ['/p/a.jpg']);
  await asked('list')[1]!.answer(listOf('/p/a.jpg'));
  expect(asked('enrich')).toHaveLength(2);
});

it('offers to forget a folder that is gone, but not one whose drive is away', async () => {
  await find('/p/a.jpg');
  search.openFolder('/p');
  const away = { code: 'folders.sourceUnavailable', root: '/p', state: 'missing' };
  await asked('folder-existence')[0]!.answer({ error: away }, 503);
  expect(search.get().unavailableFolder).toBeInstanceOf(SourceUnavailableError);
  expect(search.get().missingFolder).toBeNull();

  search.openFolder('/p');
  await asked('folder-existence')[1]!.answer({ folderExists: false, missingFiles: [] });
  expect(search.get()).toMatchObject({ unavailableFolder: null, missingFolder: '/p' });

  void search.confirmMissingFolderPurge();
  expect(asked('orphan-purge')[0]!.body).toEqual({ prefixes: ['/p'] });
  await asked('orphan-purge')[0]!.answer({});
  await asked('list')[1]!.answer({ paths: ['/q/z.jpg'], folderGroups: [], total: 1 });
  // Nobody could take back the choice of a folder that is not listed any more.
  expect(search.get()).toMatchObject({ missingFolder: null, selectedFolders: new Set(), visible: [0] });
});

it('takes files off that were deleted or renamed', async () => {
  await find('/p/a.jpg', '/p/b.jpg');
  tellStatus({ type: 'folder:changed', folder: '/p' });
  expect(asked('folder-existence')[0]!.body).toEqual({ folder: '/p', files: ['/p/a.jpg', '/p/b.jpg'] });
  await asked('folder-existence')[0]!.answer({ folderExists: true, missingFiles: ['/p/a.jpg'] });
  expect(search.get().visible).toEqual([1]);
});
