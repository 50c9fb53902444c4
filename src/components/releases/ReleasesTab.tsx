import { lazy, type ReactElement, Suspense } from 'react';

/* The two halves of the tab. Most starts never open it, so it is loaded when it is. */

const List = lazy(async () => ({ default: (await import('./ReleaseModelList')).ReleaseModelList }));
const Detail = lazy(async () => ({ default: (await import('./ReleaseManagerDetail')).ReleaseManagerDetail }));

export function ReleasesTabList(): ReactElement {
  return (
    <Suspense>
      <List />
    </Suspense>
  );
}

export function ReleasesTabDetail(): ReactElement {
  return (
    <Suspense>
      <Detail />
    </Suspense>
  );
}
