import { QueryClientProvider } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { EnrichedFile } from '../../common/library/records';
import { createQueryClient } from '../../src/lib/client/query-client';
import { initI18n } from '../../src/lib/text/i18n';

/* A page around a hook or a component, and listings to show in it. */

initI18n();

export function inPage(client = createQueryClient()) {
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const render = <Result, Props>(hook: (props: Props) => Result, initialProps?: Props) =>
    renderHook(hook, { wrapper, initialProps });
  return { client, wrapper, render };
}

/** Members in the order in which the server sends them. */
export function fileAt(path: string, more: Partial<EnrichedFile> = {}): EnrichedFile {
  const name = path.split('/').at(-1);
  const texts = { title: '', description: '', keywords: [] };
  return { name, path, mediaType: 'photo', metadataComplete: null, ...texts, ...more } as EnrichedFile;
}

export function listingOf(...files: EnrichedFile[]) {
  return { files, folders: [{ name: 'sub', path: '/p/sub' }], totalFiles: files.length };
}
