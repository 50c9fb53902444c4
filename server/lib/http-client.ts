import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import type { Agent, buildConnector, Dispatcher, FormData } from 'undici';
import { parseResolverRules } from './resolver-rules';

export interface HttpRequest {
  method?: Dispatcher.HttpMethod;
  headers?: Record<string, string>;
  /** A file is streamed from disk, anew for each redirect that asks for the body again. */
  body?: string | Uint8Array | FormData | FileBody | PiecesBody;
  /** The user's stop. */
  signal?: AbortSignal;
  /** Time for the whole exchange, the reading of the answer included. Without it, it may take any time. */
  timeoutMs?: number;
  /** "manual" gives a redirect itself as the answer. */
  redirect?: 'follow' | 'manual';
}

export interface FileBody {
  file: string;
  /** What goes before and after the file's bytes, as the other parts of a form do. */
  frame?: { head: Buffer; tail: Buffer };
}

/** The next piece is asked for only when the connection has taken the last, if that had 64 KiB or more. */
export interface PiecesBody {
  size: number;
  pieces(): AsyncIterable<Uint8Array>;
}

/** Every status comes back as an answer; only what prevents an answer is thrown. */
export interface HttpAnswer {
  status: number;
  ok: boolean;
  headers: Record<string, string | string[] | undefined>;
  /** The address that answered in the end. */
  url: string;
  /** The answer as it arrives. Read it (or one of the three below) or destroy it: it holds the connection. */
  body: Readable;
  /** Beyond the limit it fails as "too-large". */
  text(maxBytes?: number): Promise<string>;
  json(): Promise<unknown>;
  bytes(): Promise<Buffer>;
}

/**
 * Why no answer came: "stopped" by the signal, "timeout", "unreachable" (no connection, or it broke), "invalid" (an
 * address or body that cannot be sent), or "too-large" (an answer beyond the caller's limit).
 */
type HttpFailureReason = 'stopped' | 'timeout' | 'unreachable' | 'invalid' | 'too-large';

export class HttpFailure extends Error {
  constructor(
    readonly reason: HttpFailureReason,
    /** False when the other side has certainly not seen the request, so that sending it again is safe. */
    readonly sent: boolean,
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause });
    this.name = 'HttpFailure';
  }
}

const MAX_REDIRECTS = 10;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

export async function httpRequest(url: string, request: HttpRequest = {}): Promise<HttpAnswer> {
  const exchange = startExchange(request);
  try {
    const { response, finalUrl } = await follow(url, request, exchange);
    response.body.once('close', exchange.finish);
    return answerOf(response, finalUrl, exchange);
  } catch (error) {
    exchange.finish();
    throw exchange.failure(error);
  }
}

/** What one call shares over its redirects: its end by signal or time, and whether anything has left yet. */
interface Exchange {
  signal: AbortSignal;
  /** Rejects when the exchange is ended; a connection still being made does not notice the signal itself. */
  ended: Promise<never>;
  markSent(): void;
  finish(): void;
  failure(error: unknown): HttpFailure;
}

function startExchange({ signal, timeoutMs }: HttpRequest): Exchange {
  const controller = new AbortController();
  let sent = false;
  const end = (reason: 'stopped' | 'timeout', message: string) =>
    controller.abort(new HttpFailure(reason, sent, message));
  const stop = () => end('stopped', 'The request was stopped');
  const timer =
    timeoutMs === undefined
      ? undefined
      : setTimeout(() => end('timeout', `No complete answer within ${timeoutMs} ms`), timeoutMs);
  const ended = new Promise<never>((_, reject) => {
    controller.signal.addEventListener('abort', () => reject(controller.signal.reason), { once: true });
  });
  ended.catch(() => {});
  if (signal?.aborted) stop();
  else signal?.addEventListener('abort', stop, { once: true });

  return {
    signal: controller.signal,
    ended,
    markSent: () => {
      sent = true;
    },
    finish: () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', stop);
    },
    failure: (error) => {
      if (controller.signal.aborted) return controller.signal.reason as HttpFailure;
      if (error instanceof HttpFailure) return error;
      return new HttpFailure('unreachable', sent, describe(error), error);
    },
  };
}

async function follow(firstUrl: string, request: HttpRequest, exchange: Exchange) {
  let url = parseUrl(firstUrl);
  let { method = 'GET', body } = request;
  let headers = withUserAgent(request.headers);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await send(url, { method, headers, body }, exchange);
    const location = response.headers.location;
    if (
      request.redirect === 'manual' ||
      !REDIRECTS.has(response.statusCode) ||
      typeof location !== 'string'
    ) {
      return { response, finalUrl: url.href };
    }
    await response.body.dump();
    const next = parseUrl(location, url);
    if (!isSameSite(url, next)) headers = withoutHeaders(headers, /^(cookie|authorization|x-api-key|host)$/i);
    if (becomesGet(response.statusCode, method)) {
      method = 'GET';
      body = undefined;
      headers = withoutHeaders(headers, /^content-/i);
    }
    url = next;
  }
  throw new HttpFailure('unreachable', true, `${firstUrl} redirects without end`);
}

async function send(
  url: URL,
  { method, headers, body }: { method: Dispatcher.HttpMethod } & Pick<HttpRequest, 'headers' | 'body'>,
  exchange: Exchange,
): Promise<Dispatcher.ResponseData> {
  const file = await openBody(body);
  // The start of the program is quicker without it.
  const undici = await import('undici');
  exchange.signal.throwIfAborted();
  // Tells when the request goes out over a connection that stands.
  const noticeStart = (inner: Dispatcher.DispatchHandler) => {
    const handler: Dispatcher.DispatchHandler = new undici.DecoratorHandler(inner);
    const start = handler.onRequestStart?.bind(handler);
    handler.onRequestStart = (controller, context) => {
      exchange.markSent();
      start?.(controller, context);
    };
    return handler;
  };
  const response = agent(undici)
    .compose((dispatch) => (options, handler) => dispatch(options, noticeStart(handler)))
    .request({
      origin: url.origin,
      path: url.pathname + url.search,
      method,
      headers: { ...headers, ...file?.headers },
      body: file ? file.stream : (body as string | Uint8Array | FormData | undefined),
      signal: exchange.signal,
    });
  response.catch(() => {});
  return Promise.race([response, exchange.ended]);
}

async function openBody(body: HttpRequest['body']) {
  if (typeof body !== 'object') return undefined;
  if ('pieces' in body) {
    // Not made into a stream, which would read ahead. undici takes any asynchronous iterable.
    return { stream: body.pieces() as Readable, headers: { 'content-length': String(body.size) } };
  }
  if (!('file' in body)) return undefined;
  const { size } = await stat(body.file).catch((error: Error) => {
    throw new HttpFailure('invalid', false, `Cannot read ${body.file}: ${error.message}`, error);
  });
  const { file, frame } = body;
  const stream = Readable.from(bytesOf(file, frame), { objectMode: false });
  const length = size + (frame ? frame.head.length + frame.tail.length : 0);
  return { stream, headers: { 'content-length': String(length) } };
}

/** Opens the file only once it is asked for, so that a request that never leaves holds none open. */
async function* bytesOf(file: string, frame: FileBody['frame']) {
  if (frame) yield frame.head;
  yield* createReadStream(file);
  if (frame) yield frame.tail;
}

function parseUrl(text: string, base?: URL): URL {
  const url = URL.canParse(text, base?.href) ? new URL(text, base) : undefined;
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return url;
  throw new HttpFailure('invalid', base !== undefined, `Not a web address: ${text}`);
}

/** Whether what was meant for one address may go to the other: the same host, and never less protected. */
function isSameSite(from: URL, to: URL): boolean {
  const isUpgrade = from.protocol === 'http:' && to.protocol === 'https:' && from.hostname === to.hostname;
  return from.origin === to.origin || isUpgrade;
}

function becomesGet(status: number, method: string): boolean {
  return status === 303 ? method !== 'HEAD' : status < 303 && method === 'POST';
}

/** Some websites refuse a request that does not say who asks. Node's own `fetch` names itself so, too. */
function withUserAgent(headers: Record<string, string> = {}): Record<string, string> {
  const isNamed = Object.keys(headers).some((name) => name.toLowerCase() === 'user-agent');
  return isNamed ? headers : { ...headers, 'user-agent': 'node' };
}

function withoutHeaders(headers: Record<string, string>, names: RegExp): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !names.test(name)));
}

function answerOf({ statusCode, headers, body }: Dispatcher.ResponseData, url: string, exchange: Exchange) {
  const read = <T>(reading: Promise<T>) =>
    reading.catch((error: unknown) => {
      throw exchange.failure(error);
    });
  const text = (maxBytes?: number) => read(maxBytes === undefined ? body.text() : textWithin(maxBytes, body));
  return {
    status: statusCode,
    ok: statusCode >= 200 && statusCode < 300,
    headers,
    url,
    body,
    text,
    json: async () => JSON.parse(await text()) as unknown,
    bytes: async () => Buffer.from(await read(body.arrayBuffer())),
  };
}

async function textWithin(maxBytes: number, body: Readable): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of body as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw new HttpFailure('too-large', true, `An answer of more than ${maxBytes} bytes`);
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.message || (error as NodeJS.ErrnoException).code || error.name;
}

let sharedAgent: Agent | undefined;

type Undici = typeof import('undici');

function agent({ Agent, buildConnector }: Undici): Agent {
  // Without pipelining each request gets a fresh connection. A kept one that the other side is just closing
  // would fail a request that nobody may dare to send again.
  sharedAgent ??= new Agent({
    headersTimeout: 0,
    bodyTimeout: 0,
    pipelining: 0,
    connect: connector(buildConnector({})),
  });
  return sharedAgent;
}

function connector(connect: buildConnector.connector): buildConnector.connector {
  return (options, callback) => {
    // Read for each connection, as FTP and Chrome do: the agent outlives the stand-ins of one test.
    const rules = process.env.CVO_SMOKE_HOST_RESOLVER_RULES;
    if (!rules) return connect(options, callback);
    const target = parseResolverRules(rules)(options);
    if (target) connect({ ...options, ...target }, callback);
    else callback(new Error(`${options.hostname} does not exist`), null);
  };
}
