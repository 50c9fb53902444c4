import { describe, expect, it } from 'vitest';
import { NAMESPACES, TRANSLATION_RESOURCES } from '../lib/text/i18n';

const tableOf = (language: string, namespace: string) => TRANSLATION_RESOURCES[language]?.[namespace] ?? {};
const written = NAMESPACES.filter((namespace) => Object.keys(tableOf('en', namespace)).length > 0);

describe.each(written)('the %s texts', (namespace) => {
  const english = tableOf('en', namespace);
  // Chinese has no singular, so one bare text may stand for an English pair.
  const englishFor = (key: string) => english[key] ?? english[`${key}_other`];

  it.each(['zh-TW', 'zh-CN'])('in %s have English keys and the same placeholders', (language) => {
    const translated = Object.entries(tableOf(language, namespace));
    expect(translated).not.toEqual([]);

    const unknown = translated.filter(([key]) => englishFor(key) === undefined);
    expect(unknown).toEqual([]);

    const unlike = translated.filter(([key, text]) => placeholders(text) !== placeholders(englishFor(key)));
    expect(unlike).toEqual([]);
  });
});

function placeholders(text = ''): string {
  const names = Array.from(text.matchAll(/\{\{(.*?)\}\}/g), ([, name]) => name);
  return [...new Set(names)].sort().join();
}
