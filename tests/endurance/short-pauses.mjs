/*
 * Loaded into the program before its own code. The long pauses between two looks at a portal last a fifth, or hardly
 * a run would get as far as its submit between two kills. All time limits stay as they are, and so does the clock,
 * unless the program is started as on a later hour.
 */
const LONG_MS = 3000;
const AHEAD_MS = Number(process.env.ENDURANCE_AHEAD_MS ?? 0);
const { setTimeout, Date: RealDate } = globalThis;

if (AHEAD_MS > 0) {
  const now = () => RealDate.now() + AHEAD_MS;
  globalThis.Date = new Proxy(RealDate, {
    construct: (target, given, kind) => Reflect.construct(target, given.length > 0 ? given : [now()], kind),
    get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
  });
}

globalThis.setTimeout = new Proxy(setTimeout, {
  apply(_, self, [then, ms, ...rest]) {
    const isLongPause = ms >= LONG_MS && /\bat sleep\d* \(/.test(new Error().stack ?? '');
    return Reflect.apply(setTimeout, self, [then, isLongPause ? ms / 5 : ms, ...rest]);
  },
});
