import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type ModelFault,
  type ModelRequest,
  type ModelServer,
  startModelServer,
} from '../../../tests/stand-ins/models/model-server';
import type { AiMessage, ChatOptions, ProviderConfig } from '../core/provider';
import { isTextOnly } from '../ollama/ollama-api';
import { accountRefusalOf } from './account-refusals';
import { failureCodeOf } from './classify';
import { applyCorrections, rememberCorrections } from './openai-corrections';
import { llamacppProvider, ollamaProvider, openAiProvider } from './providers';

const MESSAGES: AiMessage[] = [
  { role: 'system', text: 'Be brief', imageBase64: '', additionalImages: ['lost'] },
  { role: 'user', text: 'Look', imageBase64: 'AAA', imageMimeType: 'image/png', additionalImages: ['BBB'] },
];
const PROVIDERS = { ollama: ollamaProvider, openai: openAiProvider, llamacpp: llamacppProvider };

let server: ModelServer;

beforeEach(async () => {
  server = await startModelServer({ reply: 'A boat', models: ['m', 'other'] });
});

afterEach(async () => {
  vi.useRealTimers();
  await server.close();
});

function ask(name: keyof typeof PROVIDERS, config: Partial<ProviderConfig> = {}, options?: ChatOptions) {
  const apiUrl = name === 'ollama' ? server.url : server.apiUrl;
  return PROVIDERS[name].chat({ apiUrl, apiKey: '', model: 'm', ...config }, MESSAGES, options);
}

/** The text of the failure, and the code that a batch would give it. */
async function failureOf(call: Promise<string>) {
  const error = await call.then(
    (reply) => expect.unreachable(reply),
    (error: Error) => error,
  );
  return [failureCodeOf(error, error.message), error.message];
}

const extras = () => server.chats().map(({ body: { model: _, messages: __, ...rest } }) => rest);
const refuse = (param: string) => ({ status: 400, body: { error: { param } } });

test('Ollama is asked in its own form', async () => {
  expect(await ask('ollama', { apiUrl: `${server.url}//`, options: { temperature: 0 } })).toBe('A boat');
  expect(server.requests[0]!.body).toEqual({
    model: 'm',
    stream: false,
    think: false,
    options: { temperature: 0 },
    messages: [
      { role: 'system', content: 'Be brief' },
      { role: 'user', content: 'Look', images: ['AAA', 'BBB'] },
    ],
  });
});

test.each([
  ['<think>\nSubject: Draft\n</think>\n\nSubject: A boat', 'Subject: A boat'],
  ['<think>a</think><think>b</think>A boat', 'A boat'],
  ['Subject: Draft\n</think>\nA boat', 'A boat'],
  ['[THINK]Hm[/THINK]A <think> sign', 'A <think> sign'],
  ['<thought>Hm</thought><|channel>thought\nHm<channel|>A boat', 'A boat'],
  ['A boat\n<think>Subject: Draft', 'A boat\n'],
  ['A boat<|im_end|>', 'A boat\n'],
  ['KEYWORDS: sea, sky.<end_of_utterance><turn|>', 'KEYWORDS: sea, sky.\n\n'],
  ['Subject: A boat\nDESCRIPTION: Boats in a cal', 'Subject: A boat\n', 'length'],
  ['KEYWORDS: 1:sea, 2:bo', 'KEYWORDS: 1:sea', 'length'],
  ['{"Keywords": ["sea", "bo', '{"Keywords": ["sea"]}', 'length'],
  ['DESCRIPTION: Boats rest. Nets, ropes and mas', 'DESCRIPTION: Boats rest.', 'length'],
])('of %j the answer is %j', async (content, answer, reason = 'stop') => {
  const message = { content };
  const body = { message, done_reason: reason, choices: [{ message, finish_reason: reason }] };
  server.state.fault = () => ({ status: 200, body });
  expect([await ask('ollama'), await ask('openai')]).toEqual([answer, answer]);
});

test('an answer that comes in parts is read without the thoughts among them', async () => {
  const thoughts = { type: 'thinking', thinking: [{ type: 'text', text: 'Subject: Draft' }] };
  const texts = ['Subject: A b', 'oat'].map((text) => ({ type: 'text', text }));
  const message = { content: [thoughts, ...texts] };
  server.state.fault = () => ({ status: 200, body: { choices: [{ message }] } });
  expect(await ask('openai')).toBe('Subject: A boat');
});

test('a cloud endpoint gets pictures as data addresses, the key only if there is one, and no options', async () => {
  expect(await ask('openai', { apiKey: 'clé', options: { top_k: 1 } })).toBe('A boat');
  await ask('openai');
  expect(server.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer clé', undefined]);
  expect(extras()[0]).toEqual({ max_tokens: 4096, temperature: 0.3 });
  expect(server.requests[0]!.body.messages).toEqual([
    { role: 'system', content: 'Be brief' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,AAA' } },
        { type: 'image_url', image_url: { url: 'data:image/jpeg;base64,BBB' } },
      ],
    },
  ]);
});

test('llama.cpp thinks only when forced, and then has room for it', async () => {
  const options = { backend: 'Metal', max_tokens: 256, temperature: 0.2 };
  await ask('llamacpp', { options }, { reasoning: 'force' });
  await ask('llamacpp', { options });
  const sampling = { temperature: 0.2, top_p: 0.95, top_k: 64 };
  expect(extras()).toEqual([
    { ...sampling, max_tokens: 512, chat_template_kwargs: { enable_thinking: true } },
    { ...sampling, max_tokens: 256, chat_template_kwargs: { enable_thinking: false } },
  ]);
});

test('refused parameters are corrected, and remembered for that endpoint and model once they were accepted', async () => {
  const strict = ({ body }: ModelRequest) =>
    ['max_tokens', 'reasoning_effort', 'temperature'].filter((name) => name in body).map(refuse)[0];
  server.state.fault = (request) => strict(request) ?? refuse('max_tokens');
  await expect(ask('openai')).rejects.toThrow('OpenAI API error 400');
  server.requests.length = 0;

  server.state.fault = strict;
  await ask('openai');
  await ask('openai', { apiUrl: `${server.apiUrl}/` });
  await ask('openai', { model: 'other' });
  expect(extras().slice(0, 7)).toEqual([
    { max_tokens: 4096, temperature: 0.3 },
    { max_completion_tokens: 4096, reasoning_effort: 'none', temperature: 0.3 },
    { max_completion_tokens: 4096, reasoning_effort: 'low', temperature: 0.3 },
    { max_completion_tokens: 4096, temperature: 0.3 },
    { max_completion_tokens: 4096 },
    { max_completion_tokens: 4096 },
    { max_tokens: 4096, temperature: 0.3 },
  ]);
});

test('a refusal that names its parameter only in words is understood, unless it names another', async () => {
  const refusal = (param: string | null, message: string) => ({
    status: 400,
    body: { error: { param, message } },
  });
  server.state.fault = ({ body }) =>
    'temperature' in body ? refusal(null, '`temperature` is deprecated for this model.') : undefined;
  expect(await ask('openai', { model: 'other' })).toBe('A boat');
  expect(extras()).toEqual([{ max_tokens: 4096, temperature: 0.3 }, { max_tokens: 4096 }]);

  // Mistral says it beside `error`.
  server.state.fault = ({ body }) =>
    'temperature' in body
      ? { status: 400, body: { object: 'error', message: 'No temperature here', param: null } }
      : undefined;
  expect(await ask('openai')).toBe('A boat');

  server.requests.length = 0;
  for (const [param, message] of [
    ['model', 'No temperature suits it'],
    [null, 'max_tokens_to_sample is unknown'],
  ] as const) {
    server.state.fault = () => refusal(param, message);
    await expect(ask('openai')).rejects.toThrow('OpenAI API error 400');
  }
  expect(server.requests).toHaveLength(2);
});

test('the pair that taught longest ago is forgotten first', () => {
  for (const model of [...Array(64).keys(), 0, 64]) rememberCorrections('u', `${model}`, ['temperature']);
  const known = (model: string) => !('temperature' in applyCorrections({ temperature: 1 }, 'u', model));
  expect(['0', '1', '2', '64'].map(known)).toEqual([true, false, true, true]);
});

/** How OpenAI, Google, Anthropic, Groq, Mistral, Together and OpenRouter say it. */
test.each<[number, string, string?]>([
  [404, 'The model `m` does not exist or you do not have access to it.', 'model_not_found'],
  [403, 'Project `p` does not have access to model `m`', 'model_not_found'],
  [404, 'models/m is not found for API version v1main, or is not supported for generateContent.'],
  [404, 'This model models/m is no longer available to new users.'],
  [404, 'model: m', 'not_found_error'],
  [400, 'The model `m` has been decommissioned and is no longer supported.', 'model_decommissioned'],
  [400, 'Invalid model: m', '1500'],
  [400, 'Unable to access non-serverless model m.', 'model_not_available'],
  [404, 'No endpoints found for m.'],
])(
  'a cloud model that is gone is worth another try with another one: %i %s',
  async (status, message, code) => {
    server.state.fault = () => ({ status, body: { error: { code, message } } });
    expect((await failureOf(ask('openai')))[0]).toBe('model-missing');
  },
);

const overloaded = { error: { code: 502, message: 'Provider returned error' } };
const cutOff = { choices: [{ message: {}, finish_reason: 'length' }] };
const refusal = { choices: [{ message: { content: null, refusal: 'No faces.' }, finish_reason: 'stop' }] };
const filtered = { choices: [{ message: { content: '' }, finish_reason: 'content_filter' }] };
const onlyThoughts = { message: { content: '', thinking: 'Hm' }, done_reason: 'length' };
const cutThought = { choices: [{ message: { content: '<think>\nHm' }, finish_reason: 'length' }] };

test.each([
  ['openai', 200, '<html>', 'parse-failure', 'returned a non-JSON body: <html>'],
  ['openai', 200, 'null', 'parse-failure', 'returned no usable choices: null'],
  ['openai', 200, { choices: [] }, 'parse-failure', 'no usable choices'],
  ['openai', 200, { error: 'ECONNRESET' }, 'parse-failure', 'no usable choices'],
  ['openai', 200, refusal, 'parse-failure', 'no usable choices (No faces.): {'],
  ['openai', 200, filtered, 'parse-failure', 'no usable choices (content_filter): {'],
  ['openai', 200, overloaded, 'server-5xx', 'OpenAI API error 502: {"error":{"code":502'],
  [
    'openai',
    200,
    { choices: [{ message: { content: 'DESCRIPTION: Boats in a' }, ...overloaded }] },
    'server-5xx',
    'OpenAI API error 502: {"error":{"code":502',
  ],
  ['llamacpp', 200, cutOff, 'output-limit', 'm used its whole output allowance'],
  ['ollama', 200, onlyThoughts, 'output-limit', 'm used its whole output allowance (512 tokens) before'],
  [
    'openai',
    400,
    { error: 'max_tokens' },
    'provider-rejected',
    'OpenAI API error 400: {"error":"max_tokens"}',
  ],
  ['openai', 400, refuse('model').body, 'provider-rejected', 'API error 400'],
  ['openai', 429, refuse('max_tokens').body, 'provider-rejected', 'API error 429'],
  ['openai', 404, 'Not Found', 'provider-rejected', 'API error 404'],
  ['llamacpp', 400, "model 'x' not found", 'model-missing', 'API error 400'],
  ['llamacpp', 500, 'model name=x failed to load', 'server-5xx', 'API error 500'],
  ['ollama', 404, 'gone', 'model-missing', 'Ollama API error 404: gone'],
  ['ollama', 500, 'model runner has unexpectedly stopped', 'model-crash', 'Ollama API error 500'],
  ['ollama', 500, 'cuda error', 'server-5xx', 'Ollama API error 500'],
  ['ollama', 500, 'read ECONNRESET', 'connection', 'Ollama API error 500'],
] as const)('%s answering %i %j is %s, and is not asked again', async (name, status, body, code, text) => {
  server.state.fault = () => ({ status, body });
  const answer = ask(name, { options: { num_predict: 512 } });
  expect(await failureOf(answer)).toEqual([code, expect.stringContaining(text)]);
  expect(server.requests).toHaveLength(1);
});

const usedUp = ['output-limit', expect.stringContaining('whole output allowance (4096 tokens) before')];
const mustThink = { status: 400, body: { error: { message: 'Reasoning cannot be disabled.' } } };
const unknown = refuse('reasoning_effort');

/** Thinks until its allowance ends. What it answers to each wish to think less, if not a text: */
function startThinker(answers: Record<string, ModelFault> = {}): void {
  const faults: Record<string, ModelFault> = { never: { status: 200, body: cutOff }, ...answers };
  server.state.fault = ({ body }) => faults[body.reasoning_effort ?? 'never'];
}

/** How each request wished the model to think. */
const wishes = () => extras().map(({ reasoning_effort = 'never' }) => reasoning_effort);

test.each<[string, Record<string, ModelFault>, unknown, string[], string[]]>([
  ['goes without', {}, 'A boat', ['none'], ['none']],
  ['must think', { none: mustThink }, 'A boat', ['none', 'low'], ['low']],
  ['knows no such wish', { none: unknown, low: unknown }, usedUp, ['none', 'low', 'never'], ['never']],
  ['does not listen', { none: { status: 200, body: cutThought } }, usedUp, ['none'], ['none']],
])(
  'a cloud model that has thought until its allowance ended is asked once more, to think less: it %s',
  async (_, answers, outcome, again, later) => {
    startThinker(answers);
    const describe = () => ask('openai').catch((error) => failureOf(Promise.reject(error)));
    expect(await describe()).toEqual(outcome);
    expect(wishes()).toEqual(['never', ...again]);
    expect(await describe()).toEqual(outcome);
    expect(wishes()).toEqual(['never', ...again, ...later]);
  },
);

/** As a check of the whole body puts it, and then the next one. */
function refuseWishFirst({ body }: ModelRequest): ModelFault | undefined {
  const detail = [{ loc: ['body', 'reasoning_effort'], msg: 'Extra inputs are not permitted' }];
  if ('reasoning_effort' in body) return { status: 422, body: { detail } };
  return 'max_tokens' in body ? refuse('max_tokens') : undefined;
}

test.each<[string, ModelServer['state']['fault'], string[], string]>([
  ['goes without', undefined, ['none'], 'none'],
  ['knows no such wish', refuseWishFirst, ['none', 'low', 'never', 'never'], 'never'],
])(
  'one whose time is up is asked to think less when the photo comes again: it %s',
  async (_, fault, again, later) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    server.state.fault = () => {
      vi.advanceTimersByTime(120_000);
      return 'hang';
    };
    expect((await failureOf(ask('openai')))[0]).toBe('timeout');
    server.state.fault = fault;
    expect([await ask('openai'), await ask('openai')]).toEqual(['A boat', 'A boat']);
    expect(wishes()).toEqual(['never', ...again, later]);
  },
);

test('of several photos that fail so at once, each is asked for again', async () => {
  startThinker({ none: mustThink });
  expect(await Promise.all([ask('openai'), ask('openai')])).toEqual(['A boat', 'A boat']);
  expect(wishes().sort()).toEqual(['low', 'low', 'never', 'never', 'none', 'none']);
});

test('nor is it paid for its thoughts again after a wait or a stop, until a photo is refused', async () => {
  startThinker({ none: { status: 429 } });
  const failure = await ask('openai').catch((error: Error) => error);
  expect(accountRefusalOf(failure)).toMatchObject({ kind: 'pace' });
  const stop = new AbortController();
  server.state.fault = () => {
    stop.abort();
    return 'hang';
  };
  await expect(ask('openai', {}, stop)).rejects.toMatchObject({ name: 'AbortError' });
  startThinker();
  expect(await ask('openai')).toBe('A boat');
  startThinker({ none: { status: 403, body: 'Flagged' }, low: { status: 200, body: cutOff } });
  await expect(ask('openai')).rejects.toThrow('OpenAI API error 403: Flagged');
  startThinker();
  expect(await ask('openai')).toBe('A boat');
  expect(wishes()).toEqual(['never', 'none', 'none', 'none', 'none', 'never', 'none']);
});

test('where the endpoint fails at the wish to think less, the photo comes again with it, then without', async () => {
  startThinker({ none: { status: 502 } });
  for (const _ of ['after the thoughts', 'from the start'])
    expect((await failureOf(ask('openai')))[0]).toBe('server-5xx');
  startThinker();
  expect(await ask('openai')).toBe('A boat');
  expect(wishes()).toEqual(['never', 'none', 'none', 'never', 'none']);
});

const read = { 'tokenizer.ggml.model': 'gpt2' };

test.each([
  ['a text-only model', true, { capabilities: ['tools'], model_info: read, license: 'vision' }],
  ['one that sees', false, { capabilities: ['vision'], model_info: read }],
  ['a file that speaks of images', false, { model_info: { ...read, 'gemma3.vision.block_count': 27 } }],
  ['a second file for images', false, { model_info: read, projector_info: { 'clip.projector_type': 'mlp' } }],
  ['one in the cloud', false, { capabilities: ['tools'], model_info: { 'general.architecture': 'glm' } }],
  ['no word', false, undefined],
])('Ollama is asked whether a model sees nothing: %s', async (_, expected, about) => {
  server.state.fault = () => (about ? { status: 200, body: about } : 'drop');
  expect(await isTextOnly(`${server.url}/`, 'm')).toBe(expected);
  expect(server.requests).toMatchObject([{ method: 'POST', path: '/api/show', body: { model: 'm' } }]);
});

test.each([
  [401, 'unauthorized', { kind: 'key' }],
  [403, 'this model requires a subscription, upgrade for access', { kind: 'key' }],
  [429, 'you have reached your hourly usage limit', { kind: 'pace', waitMs: 7000 }],
])('Ollama answering %i says that of the account, not of the picture', async (status, error, refusal) => {
  server.state.fault = () => ({ status, body: { error }, headers: { 'Retry-After': '7' } });
  const failure = await ask('ollama').catch((error: Error) => error);
  expect(accountRefusalOf(failure)).toEqual(refusal);
  expect(failure).toMatchObject({ message: `Ollama API error ${status}: {"error":"${error}"}` });
});

test('an answer without an end is given up as one that cannot be read', async () => {
  server.state.fault = () => ({ status: 200, body: 'x'.repeat(11_000_000) });
  for (const name of ['ollama', 'openai'] as const)
    expect(await failureOf(ask(name))).toEqual(['parse-failure', 'The answer of the AI server is too long']);
});

test.each([
  [{ apiKey: '••••••secret' }, 'index 0 has a value of 8226 (must be 255 or less)'],
  [{ apiKey: 'secret\nsecret' }, 'index 6 has a value of 10'],
  [{ apiUrl: 'no address' }, 'AI request could not be sent to no address'],
])('%j never leaves, and the key is not quoted', async (config, text) => {
  const [code, message] = await failureOf(ask('openai', config));
  expect([code, message, server.requests]).toEqual(['provider-rejected', expect.stringContaining(text), []]);
  expect(message).not.toContain('secret');
});

test.each([200, 401])('a key that an answer %i repeats is not passed on', async (status) => {
  server.state.fault = () => ({ status, body: { error: 'Wrong key sk-very-secret.' } });
  expect((await failureOf(ask('openai', { apiKey: 'sk-very-secret' })))[1]).toContain('Wrong key ***.');
});

test.each(['ollama', 'openai'] as const)(
  '%s: a dead server is a connection failure, a stop an abort',
  async (name) => {
    for (const fault of ['drop', 'cut'] as const) {
      server.state.fault = () => fault;
      const failure = ['connection', expect.stringContaining('— is it running? (')];
      expect(await failureOf(ask(name))).toEqual(failure);
    }
    const stop = new AbortController();
    server.state.fault = () => {
      stop.abort();
      return 'hang';
    };
    for (const _ of ['while asking', 'before asking']) {
      await expect(ask(name, {}, stop)).rejects.toMatchObject({ name: 'AbortError', message: 'aborted' });
    }
    expect(server.requests).toHaveLength(3);
  },
);

test.each([
  ['ollama', undefined, 300],
  ['openai', undefined, 120],
  ['llamacpp', { backend: 'CUDA' }, 300],
  ['llamacpp', { backend: 'CPU' }, 900],
] as const)('%s with %j may take %i s for all attempts together', async (name, options, seconds) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  server.state.fault = () => {
    const isFirstOfTwo = name !== 'ollama' && server.requests.length === 1;
    vi.advanceTimersByTime(name === 'ollama' ? seconds * 1000 : seconds * 500);
    return isFirstOfTwo ? refuse('temperature') : 'hang';
  };
  expect(await failureOf(ask(name, { options }))).toEqual(['timeout', `Request timed out after ${seconds}s`]);
});
