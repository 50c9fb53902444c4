import { expect, it } from 'vitest';
import { initI18n } from '../text/i18n';
import { readableAiError } from './messages';

initI18n();

it.each([
  [
    'AI API returned 401: {\n "error": {\n "message": "Key \\"x\\" is wrong.", "type": "auth"}}',
    'AI API returned 401: Key "x" is wrong.',
  ],
  ['400 — [{"error":{"code":400,"message":"API key not va', '400 — API key not va…'],
  [`Ollama API error 404: {"error":"model 'x' not found"}`, "Ollama API error 404: model 'x' not found"],
  [
    '400 — {"error":{"message":"Provider returned error","metadata":{"raw":"{\\"error\\":{\\"message\\":\\"Unable to pro',
    '400 — Unable to pro…',
  ],
  [
    'AI endpoint at x returned no usable choices (No (small) children.): {"id":"7","choices":[{"filter":{"error":"none"',
    'AI endpoint at x returned no usable choices (No (small) children.)',
  ],
  [
    'x returned no usable choices (No faces.): \n\n  {"id":"7","cho',
    'x returned no usable choices (No faces.)',
  ],
  ['x returned no usable choices (No faces.): \n\n  ', 'x returned no usable choices (No faces.)'],
  ['OpenAI API error 400: {"error":{"param":"model"}}', undefined],
  ['Request timed out after 120s', undefined],
  [
    'Pre-flight failed: start-timeout',
    'Ollama did not finish starting in time. Wait a moment and try again.',
  ],
  [
    'Pre-flight failed: model-missing qwen3-vl:2b',
    'Model "qwen3-vl:2b" is not installed. Pull it, then try again.',
  ],
])('makes %j readable', (text, readable) => {
  expect(readableAiError(text)).toBe(readable ?? text);
});
