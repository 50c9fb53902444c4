/* What stands in front of the model's title and description. */
import type { AiRecognitionResult } from '../../../../common/ai/recognition';
import {
  formatEditorialDatePattern,
  resolveEditorialDatePattern,
} from '../../../../common/library/editorial-date';
import { folderShootDateOverride, type ResolvedShootDate } from '../../../../common/library/shoot-date';
import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import { resolveFileShootDate } from '../../../services/metadata/dates/shoot-date-resolution';
import { resolveImageFlags } from '../../../services/metadata/folder-flags';
import { getSetting } from '../../../services/storage/settings';
import type { FolderHints } from './folder-context';
import { resolveEditorialLocation } from './place';

const DEFAULT_PATTERN = SETTINGS_DEFAULTS.editorialDateFormat;

/**
 * Changes the result in place. Agencies want an editorial description to open with its date and place. A text that
 * the model has not given stays empty: a bare prefix would count as one.
 */
export async function applyPrefixes(
  result: AiRecognitionResult,
  filePath: string,
  hints: FolderHints,
): Promise<AiRecognitionResult> {
  const { titlePrefix, descPrefix } = parsePrefixes(hints);
  if (result.title) result.title = prefixed(titlePrefix, result.title);
  if (result.description) {
    const opening = resolveImageFlags(filePath).editorial ? await editorialPrefix(filePath, hints) : '';
    result.description = opening + prefixed(descPrefix, result.description);
  }
  return result;
}

/** A line of `prefix` is for both texts unless it is labelled. Older folders have a key for each, which wins. */
function parsePrefixes(hints: FolderHints): { titlePrefix: string; descPrefix: string } {
  const lines = { both: [] as string[], title: [] as string[], desc: [] as string[] };
  for (const line of (hints.prefix ?? '').split('\n').map((text) => text.trim())) {
    const [, label, text] = /^(title|desc):\s*(.+)$/is.exec(line) ?? [];
    if (label && text) lines[label.toLowerCase() as 'title' | 'desc'].push(text);
    else if (line) lines.both.push(line);
  }
  return {
    titlePrefix: hints['title-prefix'] || [...lines.both, ...lines.title].join(' '),
    descPrefix: hints['desc-prefix'] || [...lines.both, ...lines.desc].join(' '),
  };
}

function resolveImageDate(filePath: string, hints?: FolderHints): Promise<ResolvedShootDate | null> {
  return resolveFileShootDate(filePath, folderShootDateOverride(hints));
}

function formatEditorialDate(date: Date, pattern: string = DEFAULT_PATTERN): string {
  return formatEditorialDatePattern(date, pattern);
}

async function editorialPrefix(filePath: string, hints: FolderHints): Promise<string> {
  const location = await resolveEditorialLocation(filePath, hints);
  const shot = await resolveImageDate(filePath, hints);
  const pattern = resolveEditorialDatePattern(getSetting('editorialDateFormat'), DEFAULT_PATTERN);
  return shot ? `${formatEditorialDate(shot.date, pattern)} - ${location}: ` : `${location}: `;
}

function prefixed(prefix: string, text: string): string {
  return prefix ? `${prefix} ${text}` : text;
}
