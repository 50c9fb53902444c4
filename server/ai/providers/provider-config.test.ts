import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { closeDatabase } from '../../services/storage/database';
import { getProviderAndConfig, resolveCloudApiKey, resolveVisionEndpoints } from './provider-config';
import { getOllamaPort } from './vision-ollama';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

test('an Ollama step takes the first endpoint, and leaves out what is on Auto', () => {
  storeSettings({
    ollamaUrl: ' A:1 ;; http://a:1； http://b:11434/v1 ',
    ollamaTemperature: '0',
    ollamaContextLength: '-1',
    ollamaMaxPredict: ' ',
  });
  expect(getProviderAndConfig().config).toEqual({
    apiUrl: 'http://A:1',
    apiKey: '',
    model: 'qwen3-vl:2b-instruct',
    options: { temperature: 0 },
  });
  expect([resolveVisionEndpoints(), getOllamaPort()]).toEqual([['http://A:1', 'http://b:11434'], 1]);
  storeSettings({ ollamaUrl: '', ollamaRuntimeSource: 'Pinned' });
  expect([getProviderAndConfig().config.apiUrl, getOllamaPort()]).toEqual(['', 11434]);
  storeSettings({ ollamaRuntimeSource: 'pinned' });
  expect([resolveVisionEndpoints(), getOllamaPort()]).toEqual([['http://127.0.0.1:11435'], 11435]);
});

test('the extract step has a model of its own only when told so, and pasted blanks are not sent', () => {
  storeSettings({
    aiProvider: 'custom',
    aiApiKey: ' k\u00a0',
    aiModel: ' m ',
    extractProvider: 'llamacpp',
    extractLlamacppTemperature: 'abc',
  });
  expect(getProviderAndConfig('extract')).toMatchObject({
    provider: { name: 'openai' },
    config: { apiKey: 'k', model: 'm' },
  });
  storeSettings({ extractSeparateModel: 'true' });
  expect(getProviderAndConfig('extract').config).toEqual({
    apiUrl: 'http://127.0.0.1:11436/v1',
    apiKey: '',
    model: 'qat-q4kxl',
    options: { max_tokens: 512 },
  });
});

test.each([
  [{}, 'old'],
  [{ aiActiveProviderKey: 'gemini', 'aiApiKey:gemini': 'own' }, 'own'],
  [{ aiActiveProviderKey: 'gemini', aiApiKeyLegacyOwner: 'gemini' }, 'old'],
  [{ aiActiveProviderKey: 'gemini', aiApiKeyLegacyOwner: 'gemini', 'aiApiKey:gemini': '' }, ''],
  [{ aiActiveProviderKey: 'gemini', aiApiKeyLegacyOwner: 'openai', 'aiApiKey:openai': 'other' }, ''],
])('with %j the cloud key is "%s"', (rows, key) => {
  storeSettings({ aiApiKey: 'old', ...rows });
  expect([resolveCloudApiKey(false), resolveCloudApiKey(true)]).toEqual([key, '']);
});
