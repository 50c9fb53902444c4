import { beforeAll, describe, expect, it } from 'vitest';
import { flattenTable, initI18n, normalizeLanguage, translateErrorCode } from './i18n';

const i18n = initI18n('zh');

/** Tables of the test's own, in the shapes that the real ones have. */
const TABLES = {
  en: {
    name: 'Name',
    'name.full': 'Full name',
    only_en_one: '{{count}} file',
    only_en_other: '{{count}} files',
    bare_one: '{{count}} item',
    bare_other: '{{count}} items',
    pair_one: 'one',
    pair_other: 'other',
    blank: 'Not blank',
    total: '{{count}} in all',
    mark: 'Delete {{file}}?',
  },
  'zh-CN': { onlySimplified: '简体' },
  'zh-TW': { bare: '{{count}} 個', pair_one: '單', pair_other: '多', blank: '' },
};

beforeAll(() => {
  for (const [language, table] of Object.entries(TABLES)) i18n.addResources(language, 'test', table);
  i18n.addResources('en', 'errors', { 'test.failed': 'It failed' });
});

describe('looking a text up', () => {
  it.each([
    // language, key, values, text
    ['en', 'name', {}, 'Name'],
    ['en', 'name.full', {}, 'Full name'],
    ['en', 'pair', { count: 0 }, 'other'],
    ['en', 'pair', { count: 1 }, 'one'],
    ['en', 'total', { count: '1,204' }, '1,204 in all'],
    ['en', 'mark', { file: '<b>&.jpg' }, 'Delete <b>&.jpg?'],
    ['en', 'nowhere', { defaultValue: 'Default' }, 'Default'],
    ['zh-TW', 'onlySimplified', {}, '简体'],
    ['zh-TW', 'name', {}, 'Name'],
    ['zh-TW', 'bare', { count: 1 }, '1 個'],
    ['zh-TW', 'pair', { count: 1 }, '多'],
    ['zh-TW', 'only_en', { count: 1 }, '1 file'],
    ['zh-TW', 'blank', {}, ''],
    ['zh-CN', 'pair', { count: 1 }, '多'],
    ['xx', 'name', {}, 'Name'],
  ])('%s: %s %j gives "%s"', async (language, key, values, text) => {
    await i18n.changeLanguage(language);
    expect(i18n.t(`test:${key}`, values)).toBe(text);
  });

  it('reaches nested tables by their dotted path', () => {
    expect(flattenTable({ a: 'x', 'a.b': 'y', failureReason: { 'same-name': 'z' } })).toEqual({
      a: 'x',
      'a.b': 'y',
      'failureReason.same-name': 'z',
    });
  });
});

it('starts "zh" as Traditional Chinese', () => {
  expect(normalizeLanguage('zh')).toBe('zh-TW');
  expect(i18n.options.lng).toBe('zh-TW');
});

it('words error codes and leaves sentences alone', async () => {
  await i18n.changeLanguage('en');
  const words = (text?: string) => translateErrorCode(text, i18n.t);
  expect(words('test.failed')).toBe('It failed');
  expect(words('test.unknownCode')).toBe('test.unknownCode');
  expect(words('Disk is full. Try again.')).toBe('Disk is full. Try again.');
  expect(words('Test.failed')).toBe('Test.failed');
  expect(words(undefined)).toBe('');
});
