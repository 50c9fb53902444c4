/*
 * Loads the thumbnails of long lists. The browser would ask for every picture the moment its tile exists, in
 * the order of the page; here what can be seen goes first, a few at a time, and a tile that has been scrolled
 * away takes its request back.
 */

export const PICTURE_SLOTS = 12;

/** About 12 KB each, so that the pictures around the view are there at once and memory stays flat. */
const KEPT_PICTURES = 2000;

interface Request {
  address: string;
  inView: boolean;
}

const waiting = new Map<HTMLImageElement, Request>();
const loading = new Set<HTMLImageElement>();

/** Address to an element that holds the picture: while one exists, the browser shows it elsewhere without loading. */
const kept = new Map<string, HTMLImageElement>();

/** Whether the picture shows in the very frame in which an element gets its address. */
export function isPictureKept(address: string): boolean {
  return kept.has(address);
}

/** After this, pictures come from the server (or the browser's disk) again. */
export function clearThumbnailCache(): void {
  kept.clear();
}

/** Gives the element its address when it is its turn. Returns what takes the request back. */
export function loadPicture(image: HTMLImageElement, address: string): () => void {
  if (isPictureKept(address)) {
    keepPicture(address);
    image.src = address;
    return () => {};
  }
  waiting.set(image, { address, inView: false });
  viewObserver().observe(image);
  return () => {
    if (waiting.delete(image)) viewObserver().unobserve(image);
    if (!loading.has(image)) return;
    // Without its address the element drops the request, and the server stops making the picture.
    image.removeAttribute('src');
    endLoading(image);
  };
}

/** For a picture that has loaded. The longest unused ones make room for it. */
export function keepPicture(address: string): void {
  const holder = kept.get(address) ?? new Image();
  if (!holder.src) holder.src = address;
  kept.delete(address);
  kept.set(address, holder);
  if (kept.size > KEPT_PICTURES) kept.delete(kept.keys().next().value!);
}

let observer: IntersectionObserver | undefined;

function viewObserver(): IntersectionObserver {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      const request = waiting.get(target as HTMLImageElement);
      if (request) request.inView = isIntersecting;
    }
    startWaiting();
  });
  return observer;
}

function startWaiting(): void {
  while (loading.size < PICTURE_SLOTS && waiting.size > 0) start(nextImage());
}

function nextImage(): HTMLImageElement {
  for (const [image, { inView }] of waiting) if (inView) return image;
  return waiting.keys().next().value!;
}

function start(image: HTMLImageElement): void {
  const { address } = waiting.get(image)!;
  waiting.delete(image);
  viewObserver().unobserve(image);
  loading.add(image);
  image.addEventListener('load', onSettled);
  image.addEventListener('error', onSettled);
  image.src = address;
}

function onSettled({ currentTarget }: Event): void {
  endLoading(currentTarget as HTMLImageElement);
}

function endLoading(image: HTMLImageElement): void {
  image.removeEventListener('load', onSettled);
  image.removeEventListener('error', onSettled);
  loading.delete(image);
  startWaiting();
}
