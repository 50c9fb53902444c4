import { phone } from './phone-state';

const FLY_MAX_TILES = 20;
const FLY_STAGGER_MS = 60;
const FLY_DURATION_MS = 600;
const LANDED_SIZE_PX = 24;
const PULSE_AFTER_MS = 420;
const PULSE_MS = 300;

/** Shows where the work went: copies of the tiles in view fly into the Processing button. */
export function flyTilesToProcessing(paths: Iterable<string>): void {
  const landing = document.querySelector('[data-fly-target]')?.getBoundingClientRect();
  const wanted = new Set(paths);
  const flying = [...document.querySelectorAll<HTMLElement>('[data-filepath]')]
    .filter((tile) => wanted.has(tile.dataset.filepath ?? ''))
    .map((tile) => ({ box: tile.getBoundingClientRect(), picture: tile.querySelector('img')?.cloneNode() }))
    .filter(({ box }) => box.bottom > 0 && box.top < window.innerHeight)
    .slice(0, FLY_MAX_TILES);
  if (!landing || flying.length === 0) return;

  for (const [at, { box, picture }] of flying.entries()) {
    setTimeout(() => fly(box, picture, landing), at * FLY_STAGGER_MS);
  }
  const landedAfter = (flying.length - 1) * FLY_STAGGER_MS + PULSE_AFTER_MS;
  setTimeout(() => phone.set({ pulse: true }), landedAfter);
  setTimeout(() => phone.set({ pulse: false }), landedAfter + PULSE_MS);
}

function fly(from: DOMRect, picture: Node | undefined, to: DOMRect): void {
  const copy = document.createElement('div');
  copy.className =
    'pointer-events-none fixed z-9999 overflow-hidden bg-[#374151] shadow-[0_4px_12px_#0006] *:size-full *:object-cover motion-reduce:hidden';
  copy.style.cssText = `left:${from.left}px;top:${from.top}px;width:${from.width}px;height:${from.height}px`;
  if (picture) copy.append(picture);
  document.body.append(copy);

  const x = to.left + to.width / 2 - (from.left + from.width / 2);
  const y = to.top + to.height / 2 - (from.top + from.height / 2);
  const flight = { duration: FLY_DURATION_MS, fill: 'forwards' } as const;
  const transform = `translate(${x}px, ${y}px) scale(${LANDED_SIZE_PX / from.width})`;
  copy.animate({ transform }, { ...flight, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' });
  copy.animate({ borderRadius: ['8px', '50%'] }, { ...flight, easing: 'ease-out' });
  copy.animate({ opacity: 0 }, { ...flight, delay: 240, duration: 360, easing: 'ease-in' });
  setTimeout(() => copy.remove(), FLY_DURATION_MS + 100);
}
