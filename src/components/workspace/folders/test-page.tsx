import { QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { vi } from 'vitest';
import type { EnrichedFile } from '../../../../common/library/records';
import { createQueryClient } from '../../../lib/client/query-client';
import { initI18n } from '../../../lib/text/i18n';

/** What the tests of this folder have in common: a page around a hook, and a server that answers as told. */

initI18n();

export function inPage(client = createQueryClient()) {
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const render = <Result, Props>(hook: (props: Props) => Result, initialProps?: Props) =>
    renderHook(hook, { wrapper, initialProps });
  return { client, wrapper, render };
}

type Body = Record<string, unknown>;
type Route = (body: Body, url: URL, init: RequestInit) => Response | object | Promise<Response | object>;

/** Routes by method and path, "GET /api/folders". A route that throws is a server that cannot be reached. */
export function serve(routes: Record<string, Route>): string[] {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    const url = new URL(address, 'http://localhost');
    const name = `${init.method ?? 'GET'} ${url.pathname}`;
    asked.push(name);
    const answer = await routes[name]?.(JSON.parse(String(init.body ?? '{}')), url, init);
    return answer instanceof Response ? answer : Response.json(answer ?? {}, { status: answer ? 200 : 404 });
  });
  return asked;
}

export const refuse = (status: number, error: unknown) => Response.json({ error }, { status });

/** Members in the order in which the server sends them. */
export function fileAt(path: string, more: Partial<EnrichedFile> = {}): EnrichedFile {
  const name = path.split('/').at(-1);
  return { name, path, mediaType: 'photo', metadataComplete: null, keywords: [], ...more } as EnrichedFile;
}

export function listingOf(...files: EnrichedFile[]) {
  return { files, folders: [{ name: 'sub', path: '/p/sub' }], totalFiles: files.length };
}
