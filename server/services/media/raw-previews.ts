import { createSlotPool } from '../../../common/slot-pool';
import { binaryOf, getExifTool, MOST_RAW_PREVIEWS } from './exiftool-client';

interface RawPreviews {
  /** Whole picture files, in no order. */
  previews: Buffer[];
  /** How the camera was held, as EXIF counts it. The previews are stored as the sensor saw them. */
  orientation?: number;
}

const PREVIEW_TAGS = ['JpgFromRaw', 'PreviewImage', 'OtherImage', 'PreviewTIFF', 'ThumbnailImage'];

const slots = createSlotPool(MOST_RAW_PREVIEWS);

/** The pictures that a camera has developed itself and put into a raw file. */
export async function readRawPreviews(filePath: string): Promise<RawPreviews> {
  // Several may have one name; the group that numbers them keeps them apart.
  const readArgs = ['-a', '-G4', '-b', '-Orientation#', ...PREVIEW_TAGS.map((tag) => `-${tag}`)];
  const read = () => getExifTool().readRaw(filePath, { readArgs, useMWG: false });
  const tags = Object.entries(await slots.run(read));
  const orientation = tags.find(([name]) => /^:?Orientation$/.test(name))?.[1];
  return {
    previews: tags.map(([, value]) => binaryOf(value)).filter((bytes) => bytes !== null),
    orientation: Number(orientation) || undefined,
  };
}
