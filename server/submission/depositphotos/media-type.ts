import { isVideoFile } from '../../services/sources/scanner';

/** Also the names of the two tabs of Unfinished. */
const MEDIA_TYPES = ['video', 'image'] as const;
export type MediaType = (typeof MEDIA_TYPES)[number];

/** None for a file that is never sent. */
export function depositphotosMediaType(name: string): MediaType | undefined {
  if (isVideoFile(name)) return 'video';
  return /.\.jpe?g$/i.test(name) ? 'image' : undefined;
}

export function mediaTypesOf(names: readonly string[]): MediaType[] {
  return MEDIA_TYPES.filter((type) => names.some((name) => depositphotosMediaType(name) === type));
}
