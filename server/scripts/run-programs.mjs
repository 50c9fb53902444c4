import { spawn } from 'node:child_process';

/** @import { Outcome, Run } from '../lib/apart/run-apart' */

/** A damaged video can have megabytes of complaints. */
const KEPT_ERROR_LENGTH = 10_000;

process.on('message', run);
// Takes along what runs: on Windows the system does so, elsewhere this process leads a group of its own.
const end = () => process.kill(process.platform === 'win32' ? process.pid : -process.pid, 'SIGKILL');
process.on('disconnect', end);
if (!process.connected) end();

/** @param {Run & { id: number }} run */
function run({ id, program, args, timeout }) {
  /** @type {Buffer[]} */
  const output = [];
  let stderr = '';
  /** @param {Pick<Outcome, 'code' | 'failure'>} outcome */
  const tell = (outcome) => {
    // Without a program that listens, this one is about to end.
    process.send?.({ id, ...outcome, stdout: Buffer.concat(output), stderr }, undefined, undefined, () => {});
  };
  try {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      timeout,
      // FFmpeg takes the polite signal as a wish to finish the file, and would then report success.
      killSignal: 'SIGKILL',
    });
    child.stdout.on('data', (chunk) => output.push(chunk));
    child.stderr.setEncoding('utf8').on('data', (text) => {
      if (stderr.length < KEPT_ERROR_LENGTH) stderr += text;
    });
    child.once('error', ({ message }) => tell({ code: null, failure: message }));
    child.once('close', (code) => tell({ code }));
  } catch (error) {
    // Some failures are told at once.
    tell({ code: null, failure: error instanceof Error ? error.message : String(error) });
  }
}
