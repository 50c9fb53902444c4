import { numberSetting, setting } from '../core/settings';

/** One request a file. Otherwise the model first describes the picture, and then the description is read. */
export function isSinglePass(): boolean {
  return setting('extractSeparateModel') !== 'true' && setting('simplePrompt') !== 'false';
}

export type Tunables = ReturnType<typeof readTunables>;

/** Read once a file, so that a change of the settings never meets one half-way. */
export function readTunables() {
  const fillRetries = Number(setting('aiFillRetries'));
  return {
    singlePass: isSinglePass(),
    separateExtractModel: setting('extractSeparateModel') === 'true',
    imageSize: numberSetting('aiImageSize', 768),
    videoSize: numberSetting('aiVideoSize', 2048),
    minKeywords: numberSetting('aiKeywordsMin', 40),
    maxKeywords: numberSetting('aiKeywordsMax', 50),
    titleWords: numberSetting('aiTitleWords', 12),
    descriptionWords: numberSetting('aiDescriptionWords', 20),
    splitKeywords: setting('aiSplitKeywords') !== 'false',
    extractRetries: Math.max(0, numberSetting('aiExtractRetries', 0)),
    fillRetries: Number.isFinite(fillRetries) && fillRetries >= 0 ? fillRetries : 3,
  };
}
