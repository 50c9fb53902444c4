import type { EnrichedFile, MediaType } from '../../../../common/library/records';
import type { UnavailableSourceState } from '../../../lib/files/sources';
import type { ContentTypeColors } from '../../../lib/folders/folder-types';

/** A file as grid and table show it. */
export interface GridFile extends EnrichedFile {
  /** Set while the drive of the file's workspace is away. */
  sourceUnavailable?: UnavailableSourceState;
  /** Search hits are listed before their details are known. */
  __state?: 'pending' | 'enriched' | 'error';
}

/** The modifier keys of a click. `ctrlKey` is also true for Cmd. */
export interface SelectModifiers {
  ctrlKey: boolean;
  shiftKey: boolean;
}

export type SelectFile = (file: GridFile, modifiers: SelectModifiers) => void;

export function modifiersOf(event: {
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}): SelectModifiers {
  return { ctrlKey: event.ctrlKey || event.metaKey, shiftKey: event.shiftKey };
}

/** The colours of the content types that a single file can have. */
export type FlagColors = Pick<ContentTypeColors, 'editorial' | 'aiGenerated' | 'illustration'>;

const MEDIA_TYPE_WORDS: Readonly<Record<MediaType, string>> = {
  photo: 'IMG',
  video: 'VID',
  raw: 'RAW',
};
const MEDIA_TYPE_COLORS: Readonly<Record<MediaType, string>> = {
  photo: '#2563eb',
  video: '#dc2626',
  raw: '#b45309',
};

const UNKNOWN_MEDIA = { word: '?', color: '#4b5563' };

type BadgeFile = Partial<Pick<GridFile, 'editorial' | 'aiGenerated' | 'illustration'>> & {
  mediaType: string;
};

interface MediaBadge {
  label: string;
  color: string;
}

/** "Editorial IMG": what a file is. It takes the folder's word only while nothing is known of its own flags. */
export function mediaBadgeInfo(
  file: BadgeFile,
  folderLabel?: string,
  folderColor?: string,
  flagColors?: Partial<FlagColors>,
): MediaBadge {
  const mediaType = file.mediaType as MediaType;
  const mediaWord = MEDIA_TYPE_WORDS[mediaType] ?? UNKNOWN_MEDIA.word;
  const mediaColor = MEDIA_TYPE_COLORS[mediaType] ?? UNKNOWN_MEDIA.color;
  const own = ownContentType(file, flagColors);
  const hasOwnFlags = file.aiGenerated !== undefined;
  const { word, color } = own ?? (hasOwnFlags ? {} : { word: folderLabel, color: folderColor });
  return { label: word ? `${word} ${mediaWord}` : mediaWord, color: color || mediaColor };
}

function ownContentType(
  file: BadgeFile,
  colors?: Partial<FlagColors>,
): { word?: string; color?: string } | undefined {
  if (file.editorial) return { word: 'Editorial', color: colors?.editorial };
  if (file.aiGenerated) return { word: 'AI', color: colors?.aiGenerated };
  if (file.illustration) return { word: 'Illustration', color: colors?.illustration };
  return undefined;
}
