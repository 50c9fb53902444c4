/*
 * A model server on this computer: OpenAI's API below "/v1", Ollama's below "/api". It refuses what those refuse,
 * in their words. Imports only Node, so that it can also be the program behind an `ollama` script.
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface ModelRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into whatever was sent
  body: any;
}

/** An answer as it is (anything but a text is sent as JSON), none at all, or a connection cut before or within it. */
export type ModelFault =
  { status: number; body?: unknown; headers?: Record<string, string> } | 'hang' | 'drop' | 'cut';

export interface ModelState {
  /** Any other is refused as missing. A pull adds one. */
  models: string[];
  /** When set, "/v1" refuses every other key. */
  apiKey?: string;
  /** What the model says. */
  reply: string | ((request: ModelRequest) => string | Promise<string>);
  /** Asked first for every request; without an answer the request is served. */
  fault?: (request: ModelRequest) => ModelFault | undefined;
  /** Ends a pull half-way, as Ollama does: in a line of a 200 answer. */
  pullError?: string;
}

export const STOCK_REPLY = [
  'SUBJECT: Golden harbour at sunset',
  'DESCRIPTION: Fishing boats rest in a calm harbour under a golden evening sky.',
  'KEYWORDS: 1:harbour, 2:sunset, 3:boat, 4:fishing, 5:sea, 6:golden, 7:sky, 8:calm, 9:evening, 10:coast',
].join('\n');

export type ModelServer = Awaited<ReturnType<typeof startModelServer>>;

/** `url` is the address for Ollama, `apiUrl` that for a cloud provider. `state` may be changed at any time. */
export async function startModelServer(initial: Partial<ModelState> = {}, port = 0) {
  const state: ModelState = {
    models: ['qwen3-vl:2b-instruct', 'qwen2.5:1.5b', 'gpt-6-luna'],
    reply: STOCK_REPLY,
    ...initial,
  };
  const requests: ModelRequest[] = [];
  const server = createServer(async (req, res) => {
    const chunks: Buffer[] = [];
    req.on('data', (chunk: Buffer) => chunks.push(chunk));
    await new Promise((resolve) => req.once('end', resolve));
    const body = parsed(Buffer.concat(chunks).toString());
    const request = { method: req.method ?? '', path: req.url ?? '', headers: req.headers, body };
    requests.push(request);
    send(res, state.fault?.(request) ?? (await serve(request, state)));
  });
  await new Promise<void>((resolve, reject) =>
    server.once('error', reject).listen(port, '127.0.0.1', resolve),
  );
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    apiUrl: `${url}/v1`,
    state,
    requests,
    /** The questions to the model, of either kind. */
    chats: () => requests.filter(({ path }) => /\/chat(\/completions)?$/.test(path)),
    close() {
      server.closeAllConnections();
      return new Promise<void>((resolve) => server.close(() => resolve()));
    },
  };
}

type Answer = { status: number; body?: unknown; type?: string; headers?: Record<string, string> };

function serve(request: ModelRequest, state: ModelState): Promise<Answer> {
  return request.path.startsWith('/v1/') ? serveOpenAi(request, state) : serveOllama(request, state);
}

async function serveOpenAi(request: ModelRequest, state: ModelState): Promise<Answer> {
  const { method, path, headers, body } = request;
  const refusal = (status: number, message: string, code: string | null = null) => ({
    status,
    body: { error: { message, type: 'invalid_request_error', param: null, code } },
  });
  if (state.apiKey !== undefined && headers.authorization !== `Bearer ${state.apiKey}`) {
    return refusal(401, 'Incorrect API key provided.', 'invalid_api_key');
  }
  if (method === 'GET' && path === '/v1/models') {
    return {
      status: 200,
      body: { object: 'list', data: state.models.map((id) => ({ id, object: 'model' })) },
    };
  }
  if (method !== 'POST' || path !== '/v1/chat/completions')
    return refusal(404, `Invalid URL (${method} ${path})`);
  if (!Array.isArray(body?.messages)) return refusal(400, "Missing required parameter: 'messages'.");
  if (!state.models.includes(body.model)) {
    return refusal(404, `The model \`${body.model}\` does not exist.`, 'model_not_found');
  }
  const message = { role: 'assistant', content: await replyTo(request, state) };
  return {
    status: 200,
    body: { model: body.model, choices: [{ index: 0, message, finish_reason: 'stop' }] },
  };
}

async function serveOllama(request: ModelRequest, state: ModelState): Promise<Answer> {
  const route = `${request.method} ${request.path}`;
  const { model, stream } = request.body ?? {};
  if (route === 'GET /api/tags') {
    return { status: 200, body: { models: state.models.map((name) => ({ name, model: name })) } };
  }
  if (!/^POST \/api\/(chat|generate|pull|show)$/.test(route))
    return { status: 404, body: '404 page not found' };
  if (!model) return { status: 400, body: { error: 'model is required' } };
  if (route === 'POST /api/pull') return pull(model, state);
  if (!state.models.includes(model)) return { status: 404, body: { error: `model '${model}' not found` } };
  if (route === 'POST /api/show') return { status: 200, body: aboutModel(model) };
  if (route === 'POST /api/generate') {
    return { status: 200, body: { model, response: '', done: true, done_reason: 'unload' } };
  }
  const message = { role: 'assistant', content: await replyTo(request, state) };
  const end = { model, message, done: true, done_reason: 'stop' };
  // Ollama streams unless it is told not to.
  if (stream === false) return { status: 200, body: end };
  return lines([
    { model, message, done: false },
    { ...end, message: { ...message, content: '' } },
  ]);
}

/** Of those that it has at first, one cannot see. */
function aboutModel(model: string) {
  const isTextOnly = model.startsWith('qwen2.5:');
  return {
    license: 'It permits computer vision.',
    capabilities: isTextOnly ? ['completion', 'tools'] : ['completion', 'vision'],
    model_info: { 'general.architecture': 'qwen2', 'tokenizer.ggml.model': 'gpt2' },
  };
}

function pull(model: string, state: ModelState): Answer {
  const layer = (completed: number) => ({
    status: 'pulling 4f1c',
    digest: 'sha256:4f1c',
    total: 1000,
    completed,
  });
  const begun = [{ status: 'pulling manifest' }, layer(400)];
  if (state.pullError) return lines([...begun, { error: state.pullError }]);
  if (!state.models.includes(model)) state.models.push(model);
  return lines([...begun, layer(1000), { status: 'verifying sha256 digest' }, { status: 'success' }]);
}

function lines(objects: object[]): Answer {
  const body = objects.map((object) => `${JSON.stringify(object)}\n`).join('');
  return { status: 200, body, type: 'application/x-ndjson' };
}

async function replyTo(request: ModelRequest, { reply }: ModelState): Promise<string> {
  return typeof reply === 'string' ? reply : reply(request);
}

function send(res: ServerResponse, answer: Answer | ModelFault): void {
  if (answer === 'hang') return;
  if (answer === 'drop') return void res.destroy();
  if (answer === 'cut') return void res.writeHead(200).write('{', () => res.destroy());
  const { status, body = '', type = 'application/json', headers } = answer as Answer;
  res
    .writeHead(status, { 'Content-Type': type, ...headers })
    .end(typeof body === 'string' ? body : JSON.stringify(body));
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
