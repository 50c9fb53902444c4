/* No parser: it implies no end tags and decodes nothing. The same text gives the same calls, in one pass. */

export interface HtmlAttribute {
  name: string;
  value?: string;
  /** Where the value stands in the document, its quotes included. */
  span?: [start: number, end: number];
}

interface TagVisitor {
  onOpen(tag: string, attributes: HtmlAttribute[], selfClosing: boolean): void;
  onClose(tag: string): void;
  /** `code` tells where the content of a script or style element starts. */
  onText?(text: string, code?: { start: number }): void;
}

export const VOID_ELEMENTS: ReadonlySet<string> = new Set(
  'area base br col embed hr img input link meta param source track wbr'.split(' '),
);

const TAG_START = /<(\/?)([a-z][\w:.-]*)/iy;
const ATTRIBUTE = /([^ \t\n\r\f"'>/=]+)(?:[ \t\n\r\f]*=[ \t\n\r\f]*("[^"]*"|'[^']*'|[^ \t\n\r\f>]*))?/y;
const CODE_ENDS = new Map([
  ['script', /<\/script\s*>/gi],
  ['style', /<\/style\s*>/gi],
]);

export function scanHtml(html: string, visitor: TagVisitor): void {
  let at = 0;
  while (at < html.length) {
    const open = html.indexOf('<', at);
    if (open !== at) visitor.onText?.(html.slice(at, open < 0 ? undefined : open));
    if (open < 0) return;
    at = readMarkup(html, open, visitor);
  }
}

/** Reads what begins with the "<" at `open`, and gives the place after it. */
function readMarkup(html: string, open: number, visitor: TagVisitor): number {
  if (html.startsWith('<!--', open)) return after(html, '-->', open + 4);
  if (html[open + 1] === '!' || html[open + 1] === '?') return after(html, '>', open);
  const [start, slash, name] = matchAt(TAG_START, html, open) ?? [];
  if (!start || !name) {
    visitor.onText?.('<');
    return open + 1;
  }
  const tag = name.toLowerCase();
  if (slash) {
    visitor.onClose(tag);
    return after(html, '>', open);
  }

  const { attributes, selfClosing, end } = readAttributes(html, open + start.length);
  visitor.onOpen(tag, attributes, selfClosing);
  const codeEnd = CODE_ENDS.get(tag);
  if (!codeEnd || selfClosing) return end;
  const closing = matchAt(codeEnd, html, end);
  const code = html.slice(end, closing?.index);
  if (code) visitor.onText?.(code, { start: end });
  visitor.onClose(tag);
  return end + code.length + (closing?.[0].length ?? 0);
}

function readAttributes(html: string, from: number) {
  const attributes: HtmlAttribute[] = [];
  let at = from;
  while (at < html.length) {
    if (html[at] === '>') return { attributes, selfClosing: false, end: at + 1 };
    if (html.startsWith('/>', at)) return { attributes, selfClosing: true, end: at + 2 };
    const [whole = ' ', name, written] = matchAt(ATTRIBUTE, html, at) ?? [];
    at += whole.length;
    if (name === undefined) continue;
    attributes.push({
      name: name.toLowerCase(),
      ...(written !== undefined && { value: unquote(written), span: [at - written.length, at] }),
    });
  }
  return { attributes, selfClosing: false, end: html.length };
}

function unquote(written: string): string {
  const isQuoted =
    written.length > 1 && /["']/.test(written.charAt(0)) && written.endsWith(written.charAt(0));
  return isQuoted ? written.slice(1, -1) : written;
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

function after(text: string, mark: string, from: number): number {
  const found = text.indexOf(mark, from);
  return found < 0 ? text.length : found + mark.length;
}
