import { WALK_DEPTH } from './strip';

/** In bytes. */
export const BODY_LIMITS = { json: 512 * 1024, html: 2 * 1024 * 1024, text: 64 * 1024 };
const ARRAY_KEEP = 25;
const WHOLE_PAGE_KEEP = 100;

export interface TrimmedArray {
  path: string;
  kept: number;
  total: number;
}

export interface Cut {
  kept: string;
  bytesDropped: number;
}

export function truncationMarker(bytesDropped: number): string {
  return `…[truncated by CVO: ${bytesDropped} bytes dropped]`;
}

/** With `cut`, the value was still too large, and only that beginning of its text is kept. */
export function boundJson(
  whole: unknown,
  keepWholePage: boolean,
): { value: unknown; arrays: TrimmedArray[]; cut: Cut | null } {
  const trimmed = trimArrays(whole, keepWholePage ? WHOLE_PAGE_KEEP : ARRAY_KEEP);
  if (Buffer.byteLength(JSON.stringify(trimmed.value)) <= BODY_LIMITS.json) return { ...trimmed, cut: null };
  if (keepWholePage) return boundJson(whole, false);
  return { ...trimmed, cut: cutText(JSON.stringify(trimmed.value, null, 2), BODY_LIMITS.json, 'space') };
}

function trimArrays(whole: unknown, limit: number): { value: unknown; arrays: TrimmedArray[] } {
  const arrays: TrimmedArray[] = [];
  const trim = (value: unknown, path: string, depth: number): unknown => {
    if (typeof value !== 'object' || value === null || depth > WALK_DEPTH) return value;
    if (Array.isArray(value)) {
      if (value.length > limit) arrays.push({ path, kept: limit, total: value.length });
      return value.slice(0, limit).map((element, index) => trim(element, `${path}[${index}]`, depth + 1));
    }
    const prefix = depth === 0 ? '' : `${path}.`;
    return Object.fromEntries(
      Object.entries(value).map(([key, member]) => [key, trim(member, prefix + key, depth + 1)]),
    );
  };
  return { value: trim(whole, '', 0), arrays };
}

/** Cuts at a delimiter: the first half of a token or address would no longer be recognised, and so not masked. */
export function cutText(text: string, limit: number, mode: 'tag' | 'space'): Cut | null {
  const size = Buffer.byteLength(text);
  if (size <= limit) return null;
  // The delimiters are single bytes that occur in no other character, so none is ever split.
  const head = Buffer.from(text).subarray(0, limit);
  const end =
    mode === 'tag'
      ? head.lastIndexOf('>') + 1
      : Math.max(0, ...[...' \n\t\r'].map((space) => head.lastIndexOf(space)));
  return { kept: head.toString('utf8', 0, end), bytesDropped: size - end };
}
