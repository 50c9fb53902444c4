/*
 * Loaded into the program before its own code. The long pauses between two looks at a portal last a fifth, or hardly
 * a run would get as far as its submit between two kills. The clock and all time limits stay as they are.
 */
const LONG_MS = 3000;
const { setTimeout } = globalThis;

globalThis.setTimeout = new Proxy(setTimeout, {
  apply(_, self, [then, ms, ...rest]) {
    const isLongPause = ms >= LONG_MS && /\bat sleep\d* \(/.test(new Error().stack ?? '');
    return Reflect.apply(setTimeout, self, [then, isLongPause ? ms / 5 : ms, ...rest]);
  },
});
