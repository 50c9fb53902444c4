/**
 * Plays `llama-server` in router mode, answering as the real one was seen to. What it should do is read anew for
 * each request from `stand-in.json` in its runtime folder; what it is asked goes to `journal.jsonl` there.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { dirname, join } from 'node:path';

/**
 * @typedef {object} RouterScript
 * @property {string} [reply] What every model says.
 * @property {number} [replyMs]
 * @property {number} [loadMs]
 * @property {number} [exitMs] How long it holds the port after it was told to end.
 * @property {string[]} [broken] Entries that fail to load.
 * @property {'loading' | 'frozen'} [health]
 * @property {'hang' | 'die' | 'too-long'} [chatFault]
 * @property {string[]} [devices] The lines of `--list-devices`.
 */
/** @typedef {{ value: string, failed?: boolean, exit_code?: number }} Status */
/** @typedef {{ vision: boolean, status: Status, loading?: Promise<void>, idle?: NodeJS.Timeout }} Model */
/** @typedef {[status: number, body: object]} Answer */

const [, executable = '', ...args] = process.argv;
const folder = dirname(executable);
const option = (/** @type {string} */ name) => args[args.indexOf(name) + 1] ?? '';
const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));
const never = () => /** @type {Promise<Answer>} */ (new Promise(() => {}));

/** @returns {RouterScript} */
function script() {
  const path = join(folder, 'stand-in.json');
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {};
}

function note(/** @type {object} */ entry) {
  if (existsSync(folder)) appendFileSync(join(folder, 'journal.jsonl'), `${JSON.stringify(entry)}\n`);
}

/** @returns {Answer} */
function refusal(/** @type {number} */ code, /** @type {string} */ message, type = 'invalid_request_error') {
  return [code, { error: { code, message, type } }];
}

function readPreset() {
  const text = readFileSync(option('--models-preset'), 'utf8');
  if (!text.startsWith('version')) {
    console.error('failed to parse server config file');
    process.exit(1);
  }
  /** @type {Map<string, Model>} */
  const models = new Map();
  for (const section of text
    .replace(/[#;].*/g, '')
    .split(/^\[/m)
    .slice(1)) {
    const id = section.slice(0, section.indexOf(']'));
    if (id !== '*') models.set(id, { vision: /^mmproj = /m.test(section), status: { value: 'unloaded' } });
  }
  return models;
}

function wake(/** @type {Model} */ model) {
  model.status = { value: 'loaded' };
  clearTimeout(model.idle);
  model.idle = setTimeout(
    () => {
      model.status = { value: 'sleeping' };
    },
    Number(option('--sleep-idle-seconds')) * 1000,
  );
}

function load(/** @type {string} */ id, /** @type {Model} */ model) {
  model.status = { value: 'loading' };
  model.loading = pause(script().loadMs).then(() => {
    if (script().broken?.includes(id)) model.status = { value: 'unloaded', failed: true, exit_code: 1 };
    else wake(model);
  });
}

/** @returns {Promise<Answer>} */
async function chat(/** @type {string} */ id, /** @type {Model | undefined} */ model, hasImage = false) {
  if (!model) return refusal(400, `model '${id}' not found`);
  if (model.status.value === 'unloaded') load(id, model);
  await model.loading;
  if (model.status.failed) return refusal(500, `model name=${id} failed to load`, 'server_error');
  wake(model);
  if (hasImage && !model.vision) {
    const hint = 'hint: if this is unexpected, you may need to provide the mmproj';
    return refusal(500, `image input is not supported - ${hint}`, 'server_error');
  }
  const { chatFault, reply = 'OK', replyMs } = script();
  if (chatFault === 'die') process.exit(1);
  if (chatFault === 'hang') return never();
  if (chatFault === 'too-long') {
    return refusal(400, 'the request exceeds the available context size', 'exceed_context_size_error');
  }
  await pause(replyMs);
  const choice = { index: 0, finish_reason: 'stop', message: { role: 'assistant', content: reply } };
  return [200, { object: 'chat.completion', model: id, choices: [choice] }];
}

/**
 * @param {Map<string, Model>} models
 * @param {import('node:http').IncomingMessage} request
 * @param {string} text
 * @returns {Promise<Answer>}
 */
async function answer(models, { method, url, headers }, text) {
  const body = text ? JSON.parse(text) : undefined;
  const route = `${method} ${url}`;
  note({ pid: process.pid, route, body });
  console.error(`srv  log_server_r: request: ${route}`);
  const { health } = script();
  if (health === 'frozen') return never();
  if (health === 'loading') return refusal(503, 'Loading model', 'unavailable_error');
  if (route === 'GET /health') return [200, { status: 'ok' }];
  if (headers.authorization !== `Bearer ${process.env.LLAMA_API_KEY}`) {
    return refusal(401, 'Invalid API Key', 'authentication_error');
  }
  if (route === 'GET /models' || route === 'GET /v1/models') {
    return [200, { object: 'list', data: [...models].map(([id, { status }]) => ({ id, status })) }];
  }
  const model = models.get(body?.model);
  if (route === 'POST /v1/chat/completions') return chat(body?.model, model, text.includes('"image_url"'));
  if (model && route === 'POST /models/load') {
    if (model.status.value !== 'unloaded') return refusal(400, 'model is already running');
    load(body.model, model);
    return [200, { success: true }];
  }
  if (model && route === 'POST /models/unload') {
    if (model.status.value === 'unloaded') return refusal(400, 'model is not running');
    clearTimeout(model.idle);
    model.status = { value: 'unloaded' };
    return [200, { success: true }];
  }
  return refusal(404, 'File Not Found', 'not_found_error');
}

function serve() {
  const models = readPreset();
  note({ pid: process.pid, route: 'START', body: args });
  process.on('SIGTERM', () => pause(script().exitMs).then(() => process.exit(0)));
  // It outlives whoever read its error output, but not the test that removes its folder.
  process.stderr.on('error', () => {});
  setInterval(() => existsSync(dirname(folder)) || process.exit(0), 1000);
  createServer(async (request, response) => {
    const text = Buffer.concat(await request.toArray().catch(() => [])).toString();
    const [status, body] = await answer(models, request, text);
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  })
    .on('error', () => {
      console.error(
        `couldn't bind HTTP server socket, hostname: ${option('--host')}, port: ${option('--port')}`,
      );
      process.exit(1);
    })
    .listen(Number(option('--port')), option('--host'));
}

if (args.includes('--list-devices')) {
  console.log(['Available devices:', ...(script().devices ?? ['(none)'])].join('\n  '));
} else serve();
