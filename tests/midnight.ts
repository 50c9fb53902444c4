/**
 * For the head of a file whose tests ask more than once which day or month it is: lets a midnight pass that would
 * fall within the next minutes. A faked clock would reach neither SQLite nor Chrome.
 */
export async function outwaitMidnight(minutes = 1): Promise<void> {
  const left = new Date().setHours(24, 0, 0, 0) - Date.now();
  if (left < minutes * 60_000) await new Promise((passed) => setTimeout(passed, left + 1000));
}
