/* Takes secrets and media out of a reply, before anything else looks at it. */
import { type HtmlAttribute, scanHtml } from './html-scan';

/** No walk of a JSON value goes deeper. */
export const WALK_DEPTH = 64;
export const PLACEHOLDER_EMAIL = 'redacted@example.invalid';

const DATA_URI = /data:[a-z]+\/[a-z\d.+-]+(?:;[a-z\d=.+-]*)*,[^"'\s)<>\\]*/gi;
/** The query of a thumbnail or preview holds its signature. */
const MEDIA_QUERY =
  /(\.(?:jpe?g|png|gif|webp|avif|tiff?|heic|svg|mp4|mov|m4v|webm|mp3|wav|m3u8))\?(?!<stripped>)[^"'\s<>)\\]*/gi;

function stripMediaText(text: string): string {
  if (!text.includes('data:') && !text.includes('?')) return text;
  return text.replace(DATA_URI, 'data:<stripped>').replace(MEDIA_QUERY, '$1?<stripped>');
}

export function stripJson(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return stripMediaText(value);
  if (typeof value !== 'object' || value === null || depth > WALK_DEPTH) return value;
  if (Array.isArray(value)) return value.map((element) => stripJson(element, depth + 1));
  // Unlike an assignment, this keeps a key named "__proto__" an ordinary member.
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, stripJson(member, depth + 1)]),
  );
}

/** Empties scripts, styles, hidden fields, those to type in and the tags that carry a CSRF token. */
export function stripHtml(html: string): string {
  const kept: string[] = [];
  let at = 0;
  const replace = (start: number, end: number, text: string) => {
    kept.push(html.slice(at, start), text);
    at = end;
  };
  const scanned = withoutCommentMarks(html);
  scanHtml(scanned, {
    onOpen(tag, attributes) {
      const secret = secretAttribute(tag, attributes);
      for (const { name, span } of attributes) if (name === secret && span) replace(...span, '""');
    },
    onText(text, code) {
      if (code) replace(code.start, code.start + text.length, '');
    },
    onClose() {},
  });
  return redactCaptureHtml(stripMediaText(kept.join('') + html.slice(at)));
}

/** A form that is commented out holds its token all the same. Every character keeps its place. */
function withoutCommentMarks(html: string): string {
  return html.replaceAll('<!--', '    ');
}

/** All others may hold what was typed, such as a password that its user has made visible. */
const NOT_TYPED = /^(checkbox|radio|button|submit|reset|image)\/?$/i;

function secretAttribute(tag: string, attributes: HtmlAttribute[]): string | undefined {
  const has = (names: string[], pattern: RegExp) =>
    attributes.some(({ name, value = '' }) => names.includes(name) && pattern.test(value));
  if (tag === 'input' && !has(['type'], NOT_TYPED)) return 'value';
  if (tag === 'meta' && has(['name', 'property', 'http-equiv'], /csrf|xsrf/i)) return 'content';
  return undefined;
}

const TOKEN_MEMBERS = Object.entries({
  csrf_token: 'csrf[_-]?token',
  access_token: 'access[_-]?token',
  bearer: 'bearer',
}).map(([key, spelling]) => ({
  pattern: new RegExp(`(["'])${spelling}["']\\s*:\\s*(["'])[^"']*(["'])`, 'gi'),
  redacted: `$1${key}$1: $2REDACTED$3`,
}));

const HEADER_RUN = /(Authorization|X-Auth-Token|X-CSRF-Token)[^<>]{5,200}/gi;

function redactCaptureHtml(html: string): string {
  let text = html;
  for (const { pattern, redacted } of TOKEN_MEMBERS) text = text.replace(pattern, redacted);
  // Only the name stays: a short token would fit into any longer beginning.
  return redactAddresses(text.replace(HEADER_RUN, '$1 REDACTED'));
}

const DOMAIN = /[a-z\d.-]+\.[a-z]{2,}\b/iy;

/** Works outwards from each "@". One pattern for the whole address is quadratic in every long run without one. */
function redactAddresses(text: string): string {
  const kept: string[] = [];
  let done = 0;
  for (let sign = text.indexOf('@'); sign >= 0; sign = text.indexOf('@', sign + 1)) {
    let start = sign;
    while (start > done && /[\w.%+-]/.test(text.charAt(start - 1))) start--;
    while (start < sign && !/\w/.test(text.charAt(start))) start++;
    DOMAIN.lastIndex = sign + 1;
    if (start === sign || !DOMAIN.test(text)) continue;
    kept.push(text.slice(done, start), PLACEHOLDER_EMAIL);
    done = DOMAIN.lastIndex;
  }
  return kept.join('') + text.slice(done);
}
