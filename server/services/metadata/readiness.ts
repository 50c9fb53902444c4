import { parseMinKeywords } from '../../../common/library/metadata-text';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { getSetting } from '../storage/settings';

/** How many keywords "ready" takes. Read it once a request or batch and hand it to `isMetadataReady`. */
export function resolveReadyMinKeywords(): number {
  return parseMinKeywords(getSetting('readyMinKeywords'), Number(SETTINGS_DEFAULTS.readyMinKeywords));
}
