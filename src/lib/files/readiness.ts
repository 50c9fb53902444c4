/*
 * Words for the user whether a file's metadata is complete and, if not, what it lacks. The minimum
 * number of keywords comes from the settings and is passed in by the caller, so the wording itself
 * reads no settings.
 */
import { missingMetadata, parseMinKeywords } from '../../../common/library/metadata-text';
import type { EnrichedFile } from '../../../common/library/records';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { type SettingsMap, useSettings } from '../settings/settings';
import type { Translate } from '../text/i18n';

/** How many keywords "ready" takes. */
export function readyMinKeywords(settings: SettingsMap | undefined): number {
  // Settings that are not there yet and a setting without a value both go in as null, along with
  // the default as a number.
  return parseMinKeywords(settings?.readyMinKeywords ?? null, Number(SETTINGS_DEFAULTS.readyMinKeywords));
}

export const useReadyMinKeywords = (): number => readyMinKeywords(useSettings().settings);

type Listed = Pick<EnrichedFile, 'metadataComplete' | 'title' | 'description' | 'keywords'> & {
  __state?: string;
};

/** "Complete", or what is missing for it. */
export function wordReadiness(file: Listed, minKeywords: number, t: Translate): string {
  if (file.metadataComplete) return t('common:status.complete');
  const incomplete = t('common:status.incomplete');
  // Of search hits the texts come later than the mark.
  if (file.metadataComplete !== false || (file.__state && file.__state !== 'enriched')) return incomplete;
  // Every phrase is given both keyword numbers, whichever field it is about; with 3 keywords and a
  // minimum of 5 they are 3 and 5.
  const missing = missingMetadata(file, minKeywords).map((field) =>
    t(`common:missing.${field}`, { has: file.keywords.length, needs: minKeywords }),
  );
  return [incomplete, ...missing].join(' · ');
}
