import type { MediaType } from './records';

export const VIDEO_EXTENSIONS: readonly string[] = ['.mp4', '.mov', '.avi', '.mkv'];

const MEDIA_TYPES = new Map<string, MediaType>([
  ...['.jpg', '.jpeg', '.png', '.webp', '.tiff', '.tif', '.bmp'].map((ext) => [ext, 'photo'] as const),
  ...['.dng', '.raw', '.cr2', '.cr3', '.nef', '.arw', '.orf', '.rw2'].map((ext) => [ext, 'raw'] as const),
  ...VIDEO_EXTENSIONS.map((ext) => [ext, 'video'] as const),
]);

export const LIBRARY_EXTENSIONS: readonly string[] = [...MEDIA_TYPES.keys()];

/** Takes an extension with its leading dot; null for what the library does not hold. */
export function getMediaType(ext: string): MediaType | null {
  return MEDIA_TYPES.get(ext.toLowerCase()) ?? null;
}
