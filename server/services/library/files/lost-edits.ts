import type { LostEdit, StatusEvent } from '../../../../common/events';
import { busEmit, hasBusReader } from '../../../lib/http/event-bus';

/*
 * What was typed for a photo that is gone is shown by the page, so that it can be copied. A page that closes hears no
 * answer any more, so another one shows it, or the next one to open.
 */

/** The page that closes may count as connected for another moment. */
const TELL_EVERY_MS = 5000;

const untold: LostEdit[] = [];
let timer: NodeJS.Timeout | undefined;

export function tellLostEdit(edit: LostEdit): void {
  untold.push(edit);
  timer ??= setInterval(tell, TELL_EVERY_MS).unref();
}

function tell(): void {
  if (!hasBusReader()) return;
  clearInterval(timer);
  timer = undefined;
  const payload: StatusEvent = { type: 'metadata:lost', edits: untold.splice(0) };
  busEmit('status', { type: payload.type, payload });
}
