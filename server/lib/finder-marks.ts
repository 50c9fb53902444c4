import { runApart } from './apart/run-apart';
import { errorText } from './error-text';
import { debugLog } from './logger/debug-log';

/** The tags, colours among them, and the comment. They are no part of the file's bytes, so a new file is without them. */
const MARKS = ['com.apple.metadata:_kMDItemUserTags', 'com.apple.metadata:kMDItemFinderComment'];

/** Gives a file what the user has noted of another one in Finder. Never fails: the file itself counts for more. */
export async function copyFinderMarks(from: string, to: string): Promise<void> {
  if (process.platform !== 'darwin') return;
  try {
    const names = (await xattr(from)).split('\n');
    for (const mark of MARKS.filter((name) => names.includes(name))) {
      await xattr('-wx', mark, await xattr('-px', mark, from), to);
    }
  } catch (error) {
    debugLog('files', `The Finder marks of ${from} are lost: ${errorText(error)}`);
  }
}

/** The system's own. There is another one of this name, which many have installed. */
async function xattr(...args: string[]): Promise<string> {
  const { failure, code, stdout, stderr } = await runApart({
    program: '/usr/bin/xattr',
    args,
    timeout: 10_000,
  });
  if (code !== 0) throw new Error(failure ?? stderr);
  return stdout.toString();
}
