import { type ComponentType, type ReactNode, useDeferredValue, useEffect, useState } from 'react';

/**
 * A component whose code is fetched when it is first shown. Until then `meanwhile` stands in its place.
 * Not `lazy` behind `Suspense`: React keeps a fallback up for a third of a second, however soon the code is there.
 */
export function atFirstUse<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  meanwhile: ReactNode = null,
): (props: Props) => ReactNode {
  let known: ComponentType<Props> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: called once, at the top of a module, as `lazy` is
  return function AtFirstUse(props) {
    const [{ Loaded, failure }, setOutcome] = useState<{ Loaded?: typeof known; failure?: unknown }>({
      Loaded: known,
    });
    useEffect(() => {
      if (Loaded) return;
      let isShown = true;
      load().then(
        (component) => {
          known = component;
          if (isShown) setOutcome({ Loaded: component });
        },
        (failure) => isShown && setOutcome({ failure }),
      );
      return () => {
        isShown = false;
      };
    }, [Loaded]);
    if (failure) throw failure;
    return Loaded ? <Loaded {...props} /> : meanwhile;
  };
}

/** Keeps what is inside out of the page's first picture, which is for the files. It follows a moment later. */
export function AfterFirstPicture({ children }: { children: ReactNode }): ReactNode {
  return useDeferredValue(true, false) && children;
}
