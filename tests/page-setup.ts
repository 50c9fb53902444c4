import { cleanup, configure } from '@testing-library/react';
import i18next from 'i18next';
import { afterAll, afterEach, vi } from 'vitest';
import { sleep } from '../common/within';

// A busy machine is slow, not wrong.
configure({ asyncUtilTimeout: 120_000 });

afterEach(cleanup);

// A toast that has gone looks after its list a fifth of a second later, and would find no page any more.
afterAll(async () => {
  vi.useRealTimers();
  await sleep(250);
});

// Else the page shows the key of a text that stands in no file, and no test notices.
i18next.options.parseMissingKeyHandler = (key, fallback) => {
  if (fallback === undefined) throw new Error(`No file in locales/ has the text "${key}"`);
  return fallback;
};

// From version 25 on, Node has one of its own, which holds nothing and hides the page's.
const { jsdom } = globalThis as unknown as { jsdom: { window: { localStorage: object } } };
Object.assign(globalThis, { localStorage: jsdom.window.localStorage });

// The page of the tests has no layout, so no size ever changes, and all is in view.
Object.assign(globalThis, {
  IntersectionObserver: class {
    tell: (entries: object[]) => void;
    constructor(tell: (entries: object[]) => void) {
      this.tell = tell;
    }
    observe(target: object) {
      this.tell([{ target, isIntersecting: true }]);
    }
    unobserve() {}
    disconnect() {}
  },
  ResizeObserver: class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
});
