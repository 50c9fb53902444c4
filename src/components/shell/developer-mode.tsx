import {
  createContext,
  type ReactElement,
  type ReactNode,
  use,
  useCallback,
  useMemo,
  useRef,
  useState,
} from 'react';

interface DeveloperMode {
  /** Screens show their developer-only controls while this is true. It lasts until the page reloads. */
  enabled: boolean;
  registerClick: (event: { ctrlKey: boolean; metaKey: boolean }) => void;
}

const DeveloperModeContext = createContext<DeveloperMode>({ enabled: false, registerClick: () => {} });

export const useDeveloperMode = (): DeveloperMode => use(DeveloperModeContext);

export function DeveloperModeProvider({ children }: { children: ReactNode }): ReactElement {
  const [enabled, setEnabled] = useState(false);
  const clicks = useRef(NO_CLICKS);

  const registerClick = useCallback(({ ctrlKey, metaKey }: { ctrlKey: boolean; metaKey: boolean }) => {
    clicks.current = countClick(clicks.current, ctrlKey || metaKey, Date.now());
    if (clicks.current.count < CLICKS_TO_SWITCH) return;
    clicks.current = { ...clicks.current, count: 0 };
    setEnabled((on) => !on);
  }, []);

  const mode = useMemo(() => ({ enabled, registerClick }), [enabled, registerClick]);
  return <DeveloperModeContext value={mode}>{children}</DeveloperModeContext>;
}

const CLICKS_TO_SWITCH = 5;
const LONGEST_PAUSE_MS = 1500;

interface Clicks {
  count: number;
  lastAt: number;
}

const NO_CLICKS: Clicks = { count: 0, lastAt: 0 };

/** Only clicks with Ctrl or Cmd count, and only while they follow each other quickly. */
function countClick(clicks: Clicks, withModifier: boolean, now: number): Clicks {
  if (!withModifier) return { count: 0, lastAt: now };
  const inTime = now - clicks.lastAt <= LONGEST_PAUSE_MS;
  return { count: inTime ? clicks.count + 1 : 1, lastAt: now };
}
