import { EventEmitter, once } from 'node:events';
import { get } from 'node:http';
import { createInterface } from 'node:readline';
import { atEnd } from '../endings';
import { type Finding, milliseconds, sideBySide, timed } from '../findings';
import { startServer } from '../running-server';

/** Every file passes through AI and then goes to an agency, while a page listens. */
export async function jobs(folder: string): Promise<Finding[]> {
  const server = await startServer();
  await server.makeRunsInstant();
  const page = listen(new URL('api/events', server.address));
  await once(page, 'idle');

  let longestHold = 0;
  const timePerThousand = (count: number) => async () => {
    const files = Array.from({ length: count }, (_, at) => `${folder}/IMG_${at}.jpg`);
    await server.ask('POST', '/api/jobs/clear');
    await server.state();
    const time = await timed(async () => {
      await server.ask('POST', '/api/jobs', { intent: 'tavik-submit', agency: 'adobe', folder, files });
      await once(page, 'idle');
    });
    longestHold = Math.max(longestHold, (await server.state()).longestHold);
    return (time / count) * 1000;
  };
  const findings = await sideBySide(
    { what: '1,000 files in a job of 10,000', run: timePerThousand(10_000) },
    { what: '1,000 files in a job of 1,000', run: timePerThousand(1000) },
    { rounds: 3, aim: 'at most 1.5' },
  );
  return [
    ...findings,
    { what: 'longest hold of the server', value: milliseconds(longestHold), aim: 'under 100 ms' },
  ];
}

/** Emits "idle" for each frame that shows no live job. */
function listen(address: URL): EventEmitter {
  const page = new EventEmitter();
  const request = get(address, (stream) => {
    createInterface(stream)
      .on('line', (frame) => frame.slice(0, 100).includes('"jobs":[]') && page.emit('idle'))
      // It ends by being cut.
      .on('error', () => {});
  });
  atEnd(() => request.destroy());
  return page;
}
