/*
 * What a recording keeps of a reply: parse, strip, shape, bound, mask, always in this order. A cut therefore never
 * changes a shape, and the masker never meets more than the bounded part.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { JSON_MAX_DEPTH, type Masker } from '../../lib/logger/mask';
import { classifyRecordedKey } from '../../lib/logger/mask-rules';
import { BODY_LIMITS, boundJson, type Cut, cutText, type TrimmedArray, truncationMarker } from './bound';
import { computeShape, type FtpErrorBody, type ReplyKind, type ReplyShape } from './shape';
import { stripHtml, stripJson } from './strip';

export type ReplyMasker = Pick<Masker, 'maskText' | 'maskJson'>;

export interface SanitizeInput {
  expected: ReplyKind;
  body: string | FtpErrorBody;
  url: string;
  keepWholePage: boolean;
  /** What `tryParseJson` gave, where the body was parsed already. */
  parsed?: { value: unknown } | null;
}

type StrippedReply =
  | { kind: 'json'; value: unknown }
  | { kind: 'html' | 'text'; value: string }
  | { kind: 'ftp-error'; value: FtpErrorBody };

export interface TruncationRecord {
  arrays: TrimmedArray[];
  bytesDropped: number;
}

export interface FinishedReply {
  body: unknown;
  truncated: TruncationRecord | null;
  request: { path: string; query: string };
}

interface ShapedReply {
  stripped: StrippedReply;
  shape: ReplyShape;
  timings: { strip: number; shape: number };
}

/** The stages that tell whether a reply is new, with a pause after each. */
export async function stripAndShape(input: SanitizeInput): Promise<ShapedReply> {
  const [stripped, stripMs] = timed(() => stripReply(input));
  await nextTurn();
  const [shape, shapeMs] = timed(() => computeShape(stripped.kind, stripped.value));
  await nextTurn();
  return { stripped, shape, timings: { strip: stripMs, shape: shapeMs } };
}

export function timed<Result>(stage: () => Result): [result: Result, ms: number] {
  const start = performance.now();
  return [stage(), performance.now() - start];
}

export function tryParseJson(text: string): { value: unknown } | null {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return null;
  }
}

function stripReply({ expected, body, parsed }: SanitizeInput): StrippedReply {
  if (expected === 'ftp-error') {
    const { code, message } = typeof body === 'string' ? { code: null, message: body } : body;
    return { kind: 'ftp-error', value: { code, message: String(message) } };
  }
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  if (expected === 'json') {
    const json = parsed === undefined ? tryParseJson(text) : parsed;
    if (json) return { kind: 'json', value: stripJson(json.value) };
  }
  // A page where JSON was asked for is mostly the sign-in page.
  const isPage = expected === 'html' || (expected === 'json' && text.trimStart().startsWith('<'));
  return isPage ? { kind: 'html', value: stripHtml(text) } : { kind: 'text', value: text };
}

export function finishReply(
  stripped: StrippedReply,
  input: SanitizeInput,
  masker: ReplyMasker,
): FinishedReply {
  const request = maskRequest(input.url, masker);
  const marked = ({ kept, bytesDropped }: Cut) => masker.maskText(kept) + truncationMarker(bytesDropped);

  if (stripped.kind === 'json') {
    const { value, arrays, cut } = boundJson(stripped.value, input.keepWholePage);
    const truncated = cut || arrays.length > 0 ? { arrays, bytesDropped: cut?.bytesDropped ?? 0 } : null;
    if (!cut) return { body: masker.maskJson(value, JSON_MAX_DEPTH), truncated, request };
    return { body: marked({ ...cut, kept: maskSecretMembers(cut.kept) }), truncated, request };
  }

  const text = stripped.kind === 'ftp-error' ? stripped.value.message : stripped.value;
  const cut =
    stripped.kind === 'html'
      ? cutText(text, BODY_LIMITS.html, 'tag')
      : cutText(text, BODY_LIMITS.text, 'space');
  const masked = cut ? marked(cut) : masker.maskText(text);
  return {
    body: stripped.kind === 'ftp-error' ? { code: stripped.value.code, message: masked } : masked,
    truncated: cut && { arrays: [], bytesDropped: cut.bytesDropped },
    request,
  };
}

/** As text, JSON is no longer masked by the names of its members. Indented, it has one member to a line. */
function maskSecretMembers(indentedJson: string): string {
  return indentedJson.replace(
    /^( *"([^"\n]*)": )".*?(,?)$/gm,
    (line, head: string, key: string, comma: string) => {
      const hidden = classifyRecordedKey(key);
      return hidden ? `${head}"${hidden}"${comma}` : line;
    },
  );
}

export function requestPath(url: string): string {
  return splitUrl(url).path;
}

/** The masker looks for secret parameters only inside a whole address. */
const STAND_IN_ORIGIN = 'https://request.invalid/?';

export function maskRequest(url: string, masker: ReplyMasker): FinishedReply['request'] {
  const { path, query } = splitUrl(url);
  if (query === '') return { path, query };
  const masked = masker.maskText(STAND_IN_ORIGIN + query);
  return {
    path,
    query: masked.startsWith(STAND_IN_ORIGIN) ? masked.slice(STAND_IN_ORIGIN.length) : masker.maskText(query),
  };
}

function splitUrl(url: string): { path: string; query: string } {
  const [, authority, path, query = ''] =
    /^([a-z][a-z\d+.-]*:\/\/[^/?#]*)?([^?#]*)(?:\?([^#]*))?/i.exec(url) ?? [];
  return { path: path || (authority ? '/' : ''), query };
}
