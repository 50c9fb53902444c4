import { focusManager, QueryClient } from '@tanstack/react-query';

/** The cache of the running page, for code outside React. */
export function pageQueryClient(): QueryClient | undefined {
  return (globalThis as { __QUERY_CLIENT__?: QueryClient }).__QUERY_CLIENT__;
}

/**
 * The page's one cache of server answers. The server runs on the user's own machine, so neither a lost
 * internet connection nor a hidden window is a reason to pause: runs go on, and their screens follow.
 */
export function createQueryClient(): QueryClient {
  // Polls and retries ask the focus manager; without this they stop as soon as the window is covered.
  focusManager.setFocused(true);
  return new QueryClient({
    defaultOptions: {
      queries: { networkMode: 'always', refetchOnWindowFocus: false, refetchIntervalInBackground: true },
      mutations: { networkMode: 'always' },
    },
  });
}
