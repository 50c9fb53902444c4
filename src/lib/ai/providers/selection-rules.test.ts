import { describe, expect, test } from 'vitest';
import type { SettingsMap } from '../../settings/settings';
import { apiKeyRowInUse, type FieldEdit, rowsForChoice, rowsForEdit, seedRows } from './selection-rules';
import { VISION_SETTING_KEYS as KEYS } from './setting-keys';

const choose = (settings: SettingsMap, key: string) => ({
  ...settings,
  ...rowsForChoice(settings, KEYS, key),
});
const edit = (settings: SettingsMap, change: FieldEdit) => ({
  ...settings,
  ...rowsForEdit(settings, KEYS, change),
});

describe('choosing a provider', () => {
  test('each cloud provider keeps its own address and model', () => {
    const edited = edit(choose({}, 'openai'), { providerKey: 'openai', field: 'model', value: 'mine' });
    const gemini = choose(choose(edited, 'ollama'), 'gemini');
    expect(gemini).toMatchObject({ aiProvider: 'api', aiModel: 'gemini-3.5-flash-lite' });
    expect(choose(gemini, 'openai')).toMatchObject({
      aiApiUrl: 'https://api.openai.com/v1',
      aiModel: 'mine',
    });
    expect(choose({ aiProviderConfigs: '[broken' }, 'custom')).toMatchObject({ aiApiUrl: '', aiModel: '' });
  });

  test('what was still being typed for one provider does not reach the next', () => {
    const gemini = choose(choose({}, 'openai'), 'gemini');
    expect(rowsForEdit(gemini, KEYS, { providerKey: 'openai', field: 'apiKey', value: 'k' })).toEqual({
      'aiApiKey:openai': 'k',
    });
    const late = edit(gemini, { providerKey: 'openai', field: 'apiUrl', value: 'http://proxy' });
    expect(late.aiApiUrl).toBe(gemini.aiApiUrl);
    expect(choose(late, 'openai').aiApiUrl).toBe('http://proxy');
  });

  test("the Ollama preset leaves the user's own addresses alone, and leaving it lifts only the lock", () => {
    const own = { ollamaUrl: 'http://nas:11434', extractOllamaUrl: 'http://nas:11434' };
    const preset = choose(own, 'ollama-preset');
    expect(preset).toMatchObject({ ...own, ollamaRuntimeSource: 'pinned', aiLocalPreset: 'ollama-preset' });
    expect(rowsForChoice(preset, KEYS, 'llamacpp')).toEqual({ aiLocalPreset: '', aiProvider: 'llamacpp' });
  });
});

describe('settings of earlier releases', () => {
  const old = { aiProvider: 'api', aiApiUrl: 'HTTPS://API.OPENAI.COM/V1/', aiApiKey: '••••••' };
  const seeded = { ...old, ...seedRows(old, KEYS) };

  test('are completed once, and a fresh installation not at all', () => {
    expect(seeded).toMatchObject({ aiActiveProviderKey: 'openai', aiApiKeyLegacyOwner: 'openai' });
    expect(seedRows(seeded, KEYS)).toEqual({});
    expect(seedRows({}, KEYS)).toEqual({});
  });

  test.each([
    ['its owner', seeded, 'aiApiKey'],
    ['another provider', choose(seeded, 'groq'), 'aiApiKey:groq'],
    ['an owner whose key was cleared', { ...seeded, 'aiApiKey:openai': '' }, 'aiApiKey:openai'],
    ['a local provider', choose(seeded, 'ollama'), undefined],
  ])('the one old key and %s', (_, settings, row) => {
    expect(apiKeyRowInUse(settings, KEYS)).toBe(row);
  });
});
