/*
 * Puts thumbnails into the frames of long lists. Left to itself the browser asks for every picture as soon as
 * its tile exists, in the order of the page. Here what can be seen comes first, a few at a time, and a tile
 * that is scrolled away takes its request back. Pictures live outside React: one that was scrolled away is
 * kept and put back as it is, decoded or nearly so, in the very frame in which its tile returns.
 */

import { fetchPictures } from '../../../../lib/files/pictures/fetch-pictures';

const MAX_LOADING = 12;
const AHEAD_AT_ONCE = 4;
const MAX_ORDERS_AHEAD = 3;

/**
 * A browser that takes back requests by the hundred looks like an attack: the server then closes the whole
 * connection, the event streams and uploads with it. Beyond these, a passed picture loads to its end.
 */
const CANCELS_IN_A_ROW = 300;
const CANCELS_PER_SECOND = 20;

/** Some thirty screens of the usual size, about 12 KB a picture. */
const MAX_KEPT = 1000;

/** After such a wait the eye rests on the empty place, and a picture that pops up there would flash. */
const NOTICEABLE_MS = 150;

interface PictureRequest {
  frame: HTMLElement;
  /** What the picture is kept under. */
  address: string;
  /** Set for a retry, whose address must be new to the browser. */
  src?: string;
  onSettled: (loaded: boolean) => void;
}

interface OpenRequest extends PictureRequest {
  inView: boolean;
  /** Its tile is gone, the picture loads on for the next time. */
  isPassed?: boolean;
  since: number;
  image?: HTMLImageElement;
}

const waiting = new Map<Element, OpenRequest>();
const loading = new Set<OpenRequest>();
/** Pictures without a frame, the one that was used last at the end. */
const kept = new Map<string, HTMLImageElement>();

/** The frame keeps what it shows until the new picture has loaded. Returns what takes the request back. */
export function requestPicture(request: PictureRequest): () => void {
  const { frame, address, onSettled } = request;
  const known = kept.get(address);
  if (known) {
    kept.delete(address);
    frame.replaceChildren(known);
    onSettled(true);
    return () => {};
  }
  const open: OpenRequest = { ...request, inView: false, since: performance.now() };
  waiting.set(frame, open);
  if (waiting.size === 1) queueMicrotask(startOrRank);
  return () => cancel(open);
}

/** For a frame that goes away. */
export function keepPicture(frame: HTMLElement): void {
  const image = frame.firstElementChild;
  if (!(image instanceof HTMLImageElement) || !image.dataset.address) return;
  image.remove();
  image.classList.remove('thumb-appearing');
  keep(image);
}

function keep(image: HTMLImageElement): void {
  kept.set(image.dataset.address!, image);
  if (kept.size > MAX_KEPT) kept.delete(kept.keys().next().value!);
}

/** After this, pictures that are not on the page come from the server again. */
export function clearThumbnailCache(): void {
  kept.clear();
  askedAhead.clear();
}

let ahead: string[] = [];
let ordersAhead = 0;
/** On their way, or failed: those are left to their tiles, which try again at their own pace. */
const askedAhead = new Set<string>();

/**
 * Names the pictures whose tiles come next, the nearest first, in place of those named before. They load
 * while no frame waits, and a tile that finds its picture at hand is laid out and painted once, not twice.
 */
export function loadPicturesAhead(addresses: readonly string[]): void {
  ahead = addresses.filter((address) => !kept.has(address) && !askedAhead.has(address));
  startAhead();
}

function startAhead(): void {
  while (waiting.size === 0 && ahead.length > 0 && ordersAhead < MAX_ORDERS_AHEAD) {
    void keepAhead(ahead.splice(0, AHEAD_AT_ONCE));
  }
}

async function keepAhead(addresses: string[]): Promise<void> {
  for (const address of addresses) askedAhead.add(address);
  ordersAhead += 1;
  const pictures = await fetchPictures(addresses);
  ordersAhead -= 1;
  for (const [at, address] of addresses.entries()) {
    const picture = pictures[at];
    if (picture && askedAhead.delete(address)) keep(createImage(address, picture));
  }
  startAhead();
}

/** Runs when all tiles that were drawn together have asked. Only a crowd needs to know who is in view. */
function startOrRank(): void {
  if (waiting.size <= MAX_LOADING - loading.size) startNext();
  else for (const frame of waiting.keys()) viewObserver().observe(frame);
}

let observer: IntersectionObserver | undefined;

function viewObserver(): IntersectionObserver {
  observer ??= new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      const request = waiting.get(target);
      if (request) request.inView = isIntersecting;
    }
    startNext();
  });
  return observer;
}

function startNext(): void {
  while (loading.size < MAX_LOADING && waiting.size > 0) start(mostUrgent());
  startAhead();
}

function mostUrgent(): OpenRequest {
  for (const request of waiting.values()) if (request.inView) return request;
  return waiting.values().next().value!;
}

function start(request: OpenRequest): void {
  stopWaiting(request);
  loading.add(request);
  const image = createImage(request.address, request.src ?? request.address);
  request.image = image;
  image.onload = () => settle(request, true);
  image.onerror = () => settle(request, false);
}

function createImage(address: string, src: string): HTMLImageElement {
  const image = new Image();
  image.alt = '';
  image.draggable = false;
  image.decoding = 'async';
  image.dataset.address = address;
  image.src = src;
  return image;
}

function settle(request: OpenRequest, loaded: boolean): void {
  const { frame, image, since, onSettled } = request;
  loading.delete(request);
  if (request.isPassed) {
    if (loaded && image) keep(image);
    release(image);
    startNext();
    return;
  }
  const shown = frame.firstElementChild;
  if (loaded && image && shown instanceof HTMLImageElement) {
    // Were it taken away, Chrome's "Undo" would stop in the middle of what is typed meanwhile.
    shown.src = request.src ?? request.address;
    shown.dataset.address = request.address;
  } else if (loaded && image) {
    if (performance.now() - since > NOTICEABLE_MS) image.classList.add('thumb-appearing');
    frame.replaceChildren(image);
  }
  release(image);
  onSettled(loaded);
  startNext();
}

function cancel(request: OpenRequest): void {
  stopWaiting(request);
  if (!loading.has(request)) return;
  if (!mayCancel()) {
    request.isPassed = true;
    return;
  }
  loading.delete(request);
  release(request.image);
  // Now the element drops the request, and the server stops making the picture. One whose address is removed would stay
  // in memory until the page is closed.
  if (request.image) request.image.src = '';
  startNext();
}

let cancelsLeft = CANCELS_IN_A_ROW;
let countedAt = 0;

function mayCancel(): boolean {
  const now = performance.now();
  const regained = ((now - countedAt) / 1000) * CANCELS_PER_SECOND;
  cancelsLeft = Math.min(CANCELS_IN_A_ROW, cancelsLeft + regained);
  countedAt = now;
  if (cancelsLeft < 1) return false;
  cancelsLeft -= 1;
  return true;
}

function stopWaiting({ frame }: OpenRequest): void {
  waiting.delete(frame);
  observer?.unobserve(frame);
}

/** The handlers would hold the tile in memory for as long as its picture is kept. */
function release(image: HTMLImageElement | undefined): void {
  if (image) image.onload = image.onerror = null;
}
