import type { PictureDelivery, PictureOrder } from './fetch-pictures.worker';

let worker: Worker | undefined;
let lastId = 0;
const open = new Map<number, (pictures: PictureDelivery['pictures']) => void>();

/**
 * Gives small pictures as "data:" addresses, and null for each that cannot be had. Another thread asks for
 * them: a request of the page's own takes more of a frame's time than making and painting the tile does.
 * If that thread cannot start there is no answer, so this is for pictures that nobody waits for.
 */
export function fetchPictures(addresses: readonly string[]): Promise<PictureDelivery['pictures']> {
  worker ??= startWorker();
  const id = ++lastId;
  worker.postMessage({ id, addresses } satisfies PictureOrder);
  return new Promise((resolve) => open.set(id, resolve));
}

function startWorker(): Worker {
  const started = new Worker(new URL('./fetch-pictures.worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data: { id, pictures } }: MessageEvent<PictureDelivery>) => {
    open.get(id)?.(pictures);
    open.delete(id);
  };
  return started;
}
