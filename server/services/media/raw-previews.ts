import { binaryOf, getExifTool } from './exiftool-client';

interface RawPreviews {
  /** Whole picture files, in no order. */
  previews: Buffer[];
  /** How the camera was held, as EXIF counts it. The previews are stored as the sensor saw them. */
  orientation?: number;
}

const PREVIEW_TAGS = ['JpgFromRaw', 'PreviewImage', 'OtherImage', 'PreviewTIFF', 'ThumbnailImage'];

/** The pictures that a camera has developed itself and put into a raw file. */
export async function readRawPreviews(filePath: string): Promise<RawPreviews> {
  // Several may have one name; the group that numbers them keeps them apart.
  const readArgs = ['-a', '-G4', '-b', '-Orientation#', ...PREVIEW_TAGS.map((tag) => `-${tag}`)];
  const tags = Object.entries(await getExifTool().readRaw(filePath, { readArgs, useMWG: false }));
  const orientation = tags.find(([name]) => /^:?Orientation$/.test(name))?.[1];
  return {
    previews: tags.map(([, value]) => binaryOf(value)).filter((bytes) => bytes !== null),
    orientation: Number(orientation) || undefined,
  };
}
