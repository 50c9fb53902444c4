import {
  type ComponentType,
  lazy,
  type ReactElement,
  type ReactNode,
  Suspense,
  useDeferredValue,
} from 'react';

/** A component whose code is fetched when it is first shown. Until then it is nothing. */
export function atFirstUse<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): (props: Props) => ReactElement {
  const Loaded = lazy(async () => ({ default: await load() }));
  return (props) => (
    <Suspense>
      <Loaded {...props} />
    </Suspense>
  );
}

/** Keeps what is inside out of the page's first picture, which is for the files. It follows a moment later. */
export function AfterFirstPicture({ children }: { children: ReactNode }): ReactNode {
  return useDeferredValue(true, false) && children;
}
