/* What a request carries may be of any type; these give a route the type it works with. */

import { textOf } from '../../../common/json';

export { textOf };

/** For what is kept as text whatever it was: numbers and switches count as they are written. */
export function writtenOf(value: unknown): string {
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : textOf(value);
}

/** Nothing unless the value is a list of texts only: half a list must not be taken for the whole. */
export function textListOf(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string') ? value : undefined;
}

/** Windows allows the longest. */
const MAX_PATH_LENGTH = 32_767;

export function isPossiblePath(text: string): boolean {
  return text.length <= MAX_PATH_LENGTH && !text.includes('\0');
}
