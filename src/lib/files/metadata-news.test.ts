/*
 * Feeds one server event at a time to the mounted news hook and checks what becomes of two records
 * that the query cache already holds. Each case reads both files, hands the event to the callback
 * that the hook has subscribed, and then compares the cache state of each path.
 */
import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { StatusEvent } from '../../../common/events';
import { startFakeServer } from '../../../tests/page/fake-server';
import { inPage } from '../../../tests/page/test-page';
import { subscribeServerEvents } from '../client/event-bus';
import { useMetadataNews } from './metadata-news';
import { metadataQuery } from './stored-metadata';

vi.mock('../client/event-bus');

afterEach(() => vi.unstubAllGlobals());

it.each<[StatusEvent, object]>([
  [
    { type: 'metadata:saved', paths: ['/P/A.jpg'] },
    { '/p/a.jpg': 'stale', '/p/b.jpg': 'fresh' },
  ],
  [
    { type: 'metadata:saved', paths: ['/p'] },
    { '/p/a.jpg': 'stale', '/p/b.jpg': 'stale' },
  ],
  [
    { type: 'files:came', paths: ['/p/a.jpg'] },
    { '/p/a.jpg': 'stale', '/p/b.jpg': 'fresh' },
  ],
  [
    { type: 'files:left', paths: ['/p/a.jpg'] },
    { '/p/a.jpg': 'forgotten', '/p/b.jpg': 'fresh' },
  ],
  [
    { type: 'files:left', paths: ['/p'] },
    { '/p/a.jpg': 'forgotten', '/p/b.jpg': 'forgotten' },
  ],
])('of what was read before, %j leaves %j', async (event, expected) => {
  startFakeServer({ '/p/a.jpg': {}, '/p/b.jpg': {} });
  const { client, render } = inPage();
  // Has to stand before the render, because the hook subscribes in an effect on mounting. The
  // returned function serves as its unsubscribe.
  const subscribe = vi.mocked(subscribeServerEvents<'status'>).mockReturnValue(() => {});
  render(useMetadataNews);
  const paths = Object.keys(expected);
  // Nothing observes these queries, so they are inactive. That is why `files:left` removes them
  // here instead of only marking them stale.
  for (const path of paths) await client.fetchQuery(metadataQuery(path));
  act(() => subscribe.mock.lastCall![1](event));
  const stateOf = (path: string) => {
    const state = client.getQueryState(metadataQuery(path).queryKey);
    return !state ? 'forgotten' : state.isInvalidated ? 'stale' : 'fresh';
  };
  expect(Object.fromEntries(paths.map((path) => [path, stateOf(path)]))).toEqual(expected);
});
