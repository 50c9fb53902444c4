import { t } from 'i18next';
import { type ComponentType, type ReactNode, useDeferredValue, useEffect, useState } from 'react';
import { getClientLogger } from '../../lib/client/client-log';
import { ensureSignedIn } from '../../lib/client/sign-in';
import { notify } from '../../lib/shell/toast';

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
    const [Loaded, setLoaded] = useState(() => known);
    useEffect(() => {
      if (Loaded) return;
      load()
        .catch(() => ensureSignedIn().then(load))
        .then((component) => (known = component), standInFor)
        .then((component) => setLoaded(() => component));
    }, [Loaded]);
    return Loaded ? <Loaded {...props} /> : meanwhile;
  };
}

const Nothing = () => null;

/**
 * For code that cannot be fetched: the line is down, or the server has a newer build by now. The rest of the screen
 * stays, with its edits and its running work. Only a reload is sure to help, and its moment is the user's to choose.
 */
function standInFor(failure: unknown): () => null {
  getClientLogger('ui').error('a part of the page could not be loaded', {
    op: 'load',
    error: String(failure),
  });
  notify.error(t('common:connection.partMissing'), { duration: Number.POSITIVE_INFINITY });
  return Nothing;
}

/** Keeps what is inside out of the page's first picture, which is for the files. It follows a moment later. */
export function AfterFirstPicture({ children }: { children: ReactNode }): ReactNode {
  return useDeferredValue(true, false) && children;
}
