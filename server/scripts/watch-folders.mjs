import watcher from '@parcel/watcher';

/** @import { Answer, Question } from '../services/library/watch/watch-apart' */

/** By then the library has handed over whatever happened before. */
const LAST_WORDS_MS = 1000;

process.on('message', answer);
// An orderly end would have the library free what the system still writes to.
const end = () => process.kill(process.pid, 'SIGKILL');
process.on('disconnect', end);
if (!process.connected) end();

/** @param {Question} question */
async function answer({ id, root, listeners = [] }) {
  // After a pause of the whole computer, the second wait lets the library speak first.
  if (!root) return setTimeout(() => setImmediate(tell, { id }), LAST_WORDS_MS);
  try {
    for (const options of listeners) {
      await watcher.subscribe(
        root,
        (error, events) => tell(error ? { id, error: error.message } : { id, events }),
        options,
      );
    }
    tell({ id });
  } catch (error) {
    tell({ id, error: error instanceof Error ? error.message : String(error) });
  }
}

/** @param {Answer} answer */
function tell(answer) {
  // Without a program that listens, this one is about to end.
  process.send?.(answer, undefined, undefined, () => {});
}
