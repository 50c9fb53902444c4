/* Which part of a picture becomes the portrait, and pictures from the clipboard. */
import { desktopApi } from '../shell/desktop';

const PORTRAIT_ASPECT = 96 / 116;
const PORTRAIT_OUTPUT_WIDTH = 480;
const PORTRAIT_OUTPUT_HEIGHT = Math.round(PORTRAIT_OUTPUT_WIDTH / PORTRAIT_ASPECT);
export const PORTRAIT_FRAME_WIDTH = 240;
export const PORTRAIT_FRAME_HEIGHT = Math.round(PORTRAIT_FRAME_WIDTH / PORTRAIT_ASPECT);
export const PORTRAIT_MAX_ZOOM = 4;

export interface Framing {
  /** The picture's own size; 0 until it has loaded. */
  width: number;
  height: number;
  zoom: number;
  /** In screen pixels, from the middle of the frame. */
  x: number;
  y: number;
}

/** At which the picture just covers the frame. */
function coverScale({ width, height }: Framing): number {
  if (width <= 0 || height <= 0) return 1;
  return Math.max(PORTRAIT_FRAME_WIDTH / width, PORTRAIT_FRAME_HEIGHT / height);
}

export const shownScale = (framing: Framing) => coverScale(framing) * Math.max(1, framing.zoom);

function maxPortraitOffset(framing: Framing): { x: number; y: number } {
  const scale = shownScale(framing);
  return {
    x: Math.max(0, (framing.width * scale - PORTRAIT_FRAME_WIDTH) / 2),
    y: Math.max(0, (framing.height * scale - PORTRAIT_FRAME_HEIGHT) / 2),
  };
}

/** The picture never uncovers the frame. */
export function clampPortraitOffset(framing: Framing): Framing {
  const { x, y } = maxPortraitOffset(framing);
  return { ...framing, x: between(-x, framing.x, x), y: between(-y, framing.y, y) };
}

/** In the picture's own pixels. */
export function portraitCropRect(framing: Framing): Record<'left' | 'top' | 'width' | 'height', number> {
  if (framing.width <= 0 || framing.height <= 0) return { left: 0, top: 0, width: 0, height: 0 };
  const scale = shownScale(framing);
  const { x, y } = clampPortraitOffset(framing);
  const width = Math.min(framing.width, PORTRAIT_FRAME_WIDTH / scale);
  const height = Math.min(framing.height, PORTRAIT_FRAME_HEIGHT / scale);
  const [spareX, spareY] = [framing.width - width, framing.height - height];
  return {
    left: between(0, spareX / 2 - x / scale, spareX),
    top: between(0, spareY / 2 - y / scale, spareY),
    width,
    height,
  };
}

/** As a data URI. Where nothing can be drawn, the picture goes unframed. */
export function drawPortrait(image: HTMLImageElement, framing: Framing): string {
  const canvas = document.createElement('canvas');
  canvas.width = PORTRAIT_OUTPUT_WIDTH;
  canvas.height = PORTRAIT_OUTPUT_HEIGHT;
  const context = canvas.getContext('2d');
  if (!context) return image.src;
  const { left, top, width, height } = portraitCropRect(framing);
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, left, top, width, height, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));

export async function clipboardHoldsImage(): Promise<boolean> {
  return (
    (await desktopApi()
      .clipboardHasImage?.()
      .catch(() => false)) ?? false
  );
}

export async function readClipboardImageDataUri(): Promise<string> {
  return (
    (await desktopApi()
      .readClipboardImage?.()
      .catch(() => '')) ?? ''
  );
}
