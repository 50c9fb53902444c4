/**
 * The zone of this computer by its name, also after a journey: a process keeps the one that it has found at its
 * start, until its own setting is touched.
 */
export function systemTimeZone(): string {
  if (process.env.TZ === undefined) delete process.env.TZ;
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return zone === 'Etc/Unknown' ? 'UTC' : zone;
}
