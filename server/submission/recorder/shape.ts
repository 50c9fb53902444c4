/* The structure of a reply without its values. Two replies of one shape are recorded once. */
import { createHash } from 'node:crypto';
import { type HtmlAttribute, scanHtml, VOID_ELEMENTS } from './html-scan';
import { WALK_DEPTH } from './strip';

export type ReplyKind = 'json' | 'html' | 'text' | 'ftp-error';

export interface FtpErrorBody {
  code: number | string | null;
  message: string;
}

export interface ReplyShape {
  signature: string;
  hash: string;
}

const EXTENSIONS =
  'jpe?g|png|gif|tiff?|webp|heic|raw|cr2|nef|arw|dng|psd|eps|svg|mp4|mov|m4v|avi|mkv|mxf|wmv|webm|csv|txt|zip';

export function computeShape(kind: ReplyKind, value: unknown): ReplyShape {
  const signature = signatureOf(kind, value);
  return { signature, hash: shapeHash(signature) };
}

function shapeHash(signature: string): string {
  return createHash('sha256').update(signature).digest('hex');
}

function signatureOf(kind: ReplyKind, value: unknown): string {
  if (kind === 'json') return jsonShape(value);
  if (kind === 'ftp-error') return ftpShape(value as FtpErrorBody);
  return kind === 'html' ? htmlShape(value as string) : textShape(value as string);
}

/** All that was seen at one place of a value. */
interface TypeNode {
  primitives: Set<string>;
  members?: Map<string, TypeNode>;
  element?: TypeNode;
  sawEmptyArray?: boolean;
}

const ID_KEY = '<key>';
const ID_LIKE = new RegExp(`^\\d+$|^[\\da-f]{8}(-[\\da-f]{4}){3}-[\\da-f]{12}$|\\.(${EXTENSIONS})$`, 'i');
const PRIMITIVE_NAMES: Record<string, string> = { string: 'str', number: 'num', boolean: 'bool' };

export function jsonShape(value: unknown): string {
  return serialize(addValue(undefined, value, 0));
}

function addValue(known: TypeNode | undefined, value: unknown, depth: number): TypeNode {
  const node = known ?? { primitives: new Set() };
  if (depth > WALK_DEPTH) node.primitives.add('deep');
  else if (typeof value !== 'object' || value === null)
    node.primitives.add(PRIMITIVE_NAMES[typeof value] ?? 'null');
  else if (Array.isArray(value)) {
    node.sawEmptyArray ||= value.length === 0;
    for (const element of value) node.element = addValue(node.element, element, depth + 1);
  } else {
    node.members ??= new Map();
    for (const [name, member] of Object.entries(value)) {
      const key = ID_LIKE.test(name) ? ID_KEY : name;
      node.members.set(key, addValue(node.members.get(key), member, depth + 1));
    }
  }
  return node;
}

function serialize({ primitives, members, element, sawEmptyArray }: TypeNode): string {
  const parts = [...primitives].sort();
  if (members) {
    const sorted = [...members].sort(([one], [other]) => (one < other ? -1 : 1));
    const written = (key: string) => (key === ID_KEY || /^[\w$-]+$/.test(key) ? key : JSON.stringify(key));
    parts.push(`{${sorted.map(([key, node]) => `${written(key)}:${serialize(node)}`).join(',')}}`);
  }
  if (element) parts.push(`[${serialize(element)}]`);
  else if (sawEmptyArray) parts.push('[]');
  return parts.join('|');
}

interface OpenElement {
  tag: string;
  head: string;
  children: string[];
}

/** The attributes that selectors hang on. */
const HOOKS = ['id', 'name', 'type', 'role', 'data-testid', 'data-t', 'data-cy'];

export function htmlShape(html: string): string {
  const top: string[] = [];
  const open: OpenElement[] = [];
  const add = (child: string) => {
    const siblings = open.at(-1)?.children ?? top;
    if (siblings.at(-1) !== child) siblings.push(child);
  };
  const closeDownTo = (depth: number) => {
    while (open.length > depth) {
      const { head, children } = open.pop() as OpenElement;
      // Not `join`, which would copy the whole content once for each level of a page that never closes its tags.
      add(children.length === 0 ? head : `${head}[${children.reduce((all, child) => `${all},${child}`)}]`);
    }
  };
  scanHtml(html, {
    onOpen(tag, attributes, selfClosing) {
      const head = elementHead(tag, attributes);
      if (selfClosing || VOID_ELEMENTS.has(tag)) add(head);
      else open.push({ tag, head, children: [] });
    },
    onClose(tag) {
      const depth = open.findLastIndex((element) => element.tag === tag);
      if (depth >= 0) closeDownTo(depth);
    },
  });
  closeDownTo(0);
  return top.join(',');
}

function elementHead(tag: string, attributes: HtmlAttribute[]): string {
  // Reversed, so that the first of a name wins.
  const values = new Map(attributes.toReversed().map(({ name, value = '' }) => [name, value]));
  const hooks = HOOKS.filter((name) => values.has(name)).map(
    (name) => `${name}=${values.get(name)?.replace(/\d+/g, '#')}`,
  );
  const others = [...values.keys()].filter(
    (name) => !HOOKS.includes(name) && name !== 'class' && name !== 'style',
  );
  return (
    tag +
    (hooks.length > 0 ? `{${hooks.join(';')}}` : '') +
    (others.length > 0 ? `(${others.sort().join(',')})` : '')
  );
}

/** Tried only where a word begins, or a long word would be read once for each of its letters. */
const FILE_NAME = new RegExp(`(?<![^\\s"'<>/\\\\])[^\\s"'<>/\\\\]+\\.(?:${EXTENSIONS})\\b`, 'gi');

export function textShape(text: string): string {
  return text
    .split(/\r?\n/)
    .map((line) => line.replace(FILE_NAME, '<file>').replace(/\d+/g, '#').replace(/\s+/g, ' ').trim())
    .filter((line) => line !== '')
    .filter((line, index, lines) => line !== lines[index - 1])
    .join('\n');
}

function ftpShape({ code, message }: FtpErrorBody): string {
  return `ftp:${code}\n${textShape(message)}`;
}
