import type { AgencyId } from '../../../../common/agencies/agencies';
import {
  applyContentTypePick,
  type ContentTypePick,
  pickForFile,
} from '../../../../common/agencies/content-type';
import type { ContentFlags } from '../../../../common/library/records';

const CONTENT_TYPE_CHIP_ORDER = ['editorial', 'ai', 'illustration', 'commercial'] as const;

export const CONTENT_TYPE_COLOR_KEYS = {
  editorial: 'editorial',
  ai: 'aiGenerated',
  illustration: 'illustration',
  commercial: 'commercial',
} as const;

/** A clip marked as editorial or as an illustration goes there as a commercial one. */
const WITHOUT_TYPES_OF_CLIPS: readonly AgencyId[] = ['adobe', 'getty'];

export type MarkedFile = Partial<ContentFlags> & { mediaType: string };

interface ContentTypeChip {
  type: ContentTypePick;
  count: number;
  /** The agency does not take such files. */
  notSent: boolean;
}

/** How many of the files would go out as which type. */
export function contentTypeChips(
  files: readonly MarkedFile[],
  agency: AgencyId,
  pick?: ContentTypePick,
): ContentTypeChip[] {
  const counts = { editorial: 0, ai: 0, illustration: 0, commercial: 0 };
  for (const { editorial = false, aiGenerated = false, illustration = false, mediaType } of files) {
    const isVideo = mediaType === 'video';
    const ownPick = pickForFile(agency, isVideo, pick);
    const flags = applyContentTypePick({ editorial, aiGenerated, illustration }, ownPick);
    const isPlain = isVideo && WITHOUT_TYPES_OF_CLIPS.includes(agency);
    counts[typeOf(isPlain ? { ...flags, editorial: false, illustration: false } : flags)]++;
  }
  return CONTENT_TYPE_CHIP_ORDER.filter((type) => counts[type] > 0).map((type) => ({
    type,
    count: counts[type],
    notSent: type === 'ai' && agency === 'depositphotos',
  }));
}

function typeOf({ editorial, aiGenerated, illustration }: ContentFlags): ContentTypePick {
  if (editorial) return 'editorial';
  if (aiGenerated) return 'ai';
  return illustration ? 'illustration' : 'commercial';
}
