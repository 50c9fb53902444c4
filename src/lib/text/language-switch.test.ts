import { expect, it, vi } from 'vitest';
import { initI18n, switchLanguage, TRANSLATION_RESOURCES } from './i18n';

vi.mock('../../locales/zh-CN', () => {
  throw new Error('The server is away');
});

const i18n = initI18n();

it('fetches only the chosen language, and a slow one does not overtake a later choice', async () => {
  expect(Object.keys(TRANSLATION_RESOURCES)).toEqual(['en']);

  await Promise.all([switchLanguage('zh'), switchLanguage('en')]);
  expect(i18n.t('operate:task.moreFolders', { count: 1 })).toBe('+1 folder');

  await switchLanguage('zh');
  expect(i18n.t('operate:task.moreFolders', { count: 1 })).toBe('+1 個資料夾');
  expect(i18n.t('submission:failureReason.unavailable')).toBe('原因不明');
  expect(Object.keys(TRANSLATION_RESOURCES)).toEqual(['en', 'zh-TW']);
});

it('still has words when a language cannot be fetched', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await switchLanguage('zh-CN');
  expect(warn).toHaveBeenCalledOnce();
  expect(i18n.t('operate:all.ai')).toBe('AI');
});
