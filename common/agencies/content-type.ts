import { isRecord } from '../json';
import type { ContentFlags } from '../library/records';
import { AGENCIES, type AgencyId } from './agencies';

/** The content type chosen for one upload. Keeping each file's own marks is the absence of a pick. */
export type ContentTypePick = 'commercial' | 'editorial' | 'ai' | 'illustration';

type PickResult = { ok: true; pick?: ContentTypePick } | { ok: false; error: string };

/** What each agency's delivery can carry, in display order. */
export const CONTENT_TYPE_PICKS = {
  adobe: ['commercial', 'editorial', 'ai', 'illustration'],
  shutterstock: ['commercial', 'editorial', 'illustration'],
  getty: ['commercial', 'editorial', 'illustration'],
  pond5: ['commercial', 'editorial'],
  dreamstime: ['commercial', 'editorial', 'ai'],
  depositphotos: ['commercial', 'editorial'],
} as const satisfies Record<AgencyId, readonly ContentTypePick[]>;

/** The job intents with a submit step, the only place where a pick takes effect. */
const PICK_INTENTS: readonly string[] = ['submit-only', 'tavik-submit'];

/** The CSV layouts that a custom FTP destination may send beside its files. */
export const CSV_FTP_FORMATS = [
  'yayimages',
  'vecteezy',
  'dreamstime',
  'deposit',
  '123rf',
  'storyblocks',
] as const;

export type CsvFtpFormat = (typeof CSV_FTP_FORMATS)[number];

export function isCsvFtpFormat(value: unknown): value is CsvFtpFormat {
  return CSV_FTP_FORMATS.some((format) => format === value);
}

/**
 * Tests a pick as it arrived in a request. Whatever is present and no pick of the agency is refused rather
 * than read as "keep the marks": a run must never go out under another type than the user confirmed.
 */
export function parseContentTypeOverride(agency: string | undefined, raw: unknown): PickResult {
  if (raw === undefined) return { ok: true };
  const refused = `Content type ${describeValue(raw)}`;
  if (!agency) return { ok: false, error: `${refused} needs an agency to be sent to.` };
  if (!isPickAgency(agency)) {
    const reason = 'no content type can be picked for that agency';
    return { ok: false, error: `${refused} cannot be sent to "${agency}": ${reason}.` };
  }
  const picks: readonly ContentTypePick[] = CONTENT_TYPE_PICKS[agency];
  const pick = picks.find((candidate) => candidate === raw);
  if (pick) return { ok: true, pick };
  const allowed = picks.join(', ');
  return { ok: false, error: `${refused} cannot be sent to ${AGENCIES[agency].name}. Allowed: ${allowed}.` };
}

/** Tests the pick that a job request carries in its options. Takes the members as they came; never throws. */
export function validateJobOverride(intent: unknown, agency: unknown, options: unknown): PickResult {
  if (!isRecord(options) || !Object.hasOwn(options, 'contentTypeOverride')) return { ok: true };
  if (typeof intent !== 'string' || !PICK_INTENTS.includes(intent)) {
    const rule = 'A content type can only be picked for a submit-only or tavik-submit job';
    return { ok: false, error: `${rule}, not "${textOf(intent)}".` };
  }
  return parseContentTypeOverride(
    typeof agency === 'string' ? agency : undefined,
    options.contentTypeOverride,
  );
}

/** The flags one file is sent with. AI-generated files stay what they are, whatever was picked. */
export function applyContentTypePick<Flags extends ContentFlags>(
  flags: Flags,
  pick?: ContentTypePick,
): Flags {
  if (!pick || flags.aiGenerated) return flags;
  return {
    ...flags,
    editorial: pick === 'editorial',
    aiGenerated: pick === 'ai',
    illustration: pick === 'illustration',
  };
}

/** The pick as it applies to one file, given how the agency receives videos. */
export function pickForFile(
  agency: string,
  isVideo: boolean,
  pick?: ContentTypePick,
): ContentTypePick | undefined {
  if (!pick || !isVideo) return pick;
  // Adobe Stock knows neither editorial nor illustrated videos; Getty takes every video simply as a video.
  if (agency === 'adobe' && (pick === 'editorial' || pick === 'illustration')) return 'commercial';
  if (agency === 'getty') return undefined;
  return pick;
}

function isPickAgency(agency: string): agency is AgencyId {
  return Object.hasOwn(CONTENT_TYPE_PICKS, agency);
}

function describeValue(value: unknown): string {
  if (typeof value === 'string') return JSON.stringify(value);
  if (value === null) return 'null';
  if (Array.isArray(value)) return '(an array)';
  if (typeof value === 'object') return '(an object)';
  return `(${typeof value} ${String(value)})`;
}

/** Objects are only named: turning one that came from a request into text can throw. */
function textOf(value: unknown): string {
  return typeof value === 'object' ? describeValue(value) : String(value);
}
