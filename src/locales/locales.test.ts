import { describe, expect, it } from 'vitest';
import { loadLanguage, NAMESPACES, TRANSLATION_RESOURCES } from '../lib/text/i18n';

const CHINESE = ['zh-TW', 'zh-CN'];
await Promise.all(CHINESE.map(loadLanguage));

const tableOf = (language: string, namespace: string) => TRANSLATION_RESOURCES[language]?.[namespace] ?? {};
const withoutPlural = (key: string) => key.replace(/_(one|other)$/, '');

const CRAMPED = /\p{Script=Han}[A-Za-z0-9{]|[A-Za-z0-9}]\p{Script=Han}/u;
const COMPACT_ON_PURPOSE = /^ai\.eta|^auto\.autoCountdown$|\.keywordsPlaceholder$/;

describe.each(NAMESPACES)('the %s texts', (namespace) => {
  const english = tableOf('en', namespace);
  // Chinese has no singular, so one bare text may stand for an English pair.
  const englishFor = (key: string) => english[key] ?? english[`${key}_other`];

  it.each(CHINESE)('in %s have English keys and the same placeholders', (language) => {
    const translated = Object.entries(tableOf(language, namespace));
    expect(translated).not.toEqual([]);

    const unknown = translated.filter(([key]) => englishFor(key) === undefined);
    expect(unknown).toEqual([]);

    const unlike = translated.filter(([key, text]) => placeholders(text) !== placeholders(englishFor(key)));
    expect(unlike).toEqual([]);
  });

  it.each(CHINESE)('in %s leave nothing to English', (language) => {
    const table = tableOf(language, namespace);
    const lacking = Object.keys(english)
      .map(withoutPlural)
      .filter((key) => !(key in table || `${key}_other` in table));
    expect(lacking).toEqual([]);
  });

  it('have an English form for one and for many wherever they count', () => {
    const halves = Object.keys(english)
      .filter((key) => key !== withoutPlural(key))
      .map(withoutPlural)
      .filter((key) => !(`${key}_one` in english) || englishFor(key) === undefined);
    expect(halves).toEqual([]);
  });

  it('in zh-CN part Chinese characters from Latin letters, digits and placeholders by a space', () => {
    const cramped = Object.entries(tableOf('zh-CN', namespace))
      .filter(([key, text]) => CRAMPED.test(text) && !COMPACT_ON_PURPOSE.test(key))
      .map(([key]) => key);
    expect(cramped).toEqual([]);
  });
});

function placeholders(text = ''): string {
  const names = Array.from(text.matchAll(/\{\{(.*?)\}\}/g), ([, name]) => name);
  return [...new Set(names)].sort().join();
}
