import type { DebugLogPreview } from '../../../../common/desktop-bridge';
import { desktopApi } from '../../../lib/shell/desktop';

export const DEBUG_LOG_DAY_CHOICES = [1, 3, 7, 14] as const;

export type DebugLogDays = (typeof DEBUG_LOG_DAY_CHOICES)[number];

export async function fetchDebugLogPreview(days: DebugLogDays): Promise<DebugLogPreview | null> {
  try {
    const preview = await desktopApi().debugLogPreview?.(days);
    return preview && 'entries' in preview && Array.isArray(preview.entries) ? preview : null;
  } catch {
    return null;
  }
}

type SaveOutcome = { path: string } | 'canceled' | 'failed';

/** The shell asks for the place, so "canceled" is an answer like any other. */
export async function saveDebugLog(days: DebugLogDays): Promise<SaveOutcome> {
  try {
    const answer = await desktopApi().debugLogSave?.(days);
    if (!answer || 'error' in answer) return 'failed';
    return 'canceled' in answer ? 'canceled' : { path: answer.path };
  } catch {
    return 'failed';
  }
}

/** What the masking leaves in place of personal data. A lone "~" stands for the home folder. */
const MASKED_TOKEN_PATTERN =
  /<(?:token|cookie|secret|ip|host|unmaskable|email#[a-z0-9]+)>|(?<=^|[\s"'`([=/])~(?=[/\\]|$)/gi;

interface TextPiece {
  text: string;
  masked: boolean;
}

export function highlightMaskedTokens(text: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let end = 0;
  for (const match of text.matchAll(MASKED_TOKEN_PATTERN)) {
    if (match.index > end) pieces.push({ text: text.slice(end, match.index), masked: false });
    pieces.push({ text: match[0], masked: true });
    end = match.index + match[0].length;
  }
  if (end < text.length) pieces.push({ text: text.slice(end), masked: false });
  return pieces;
}

export function platformLabel(platform = ''): string {
  return { win32: 'Windows', darwin: 'macOS' }[platform] ?? platform;
}
