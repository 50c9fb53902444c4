import { types } from 'node:util';

/**
 * Compact JSON of logged values. Errors become `{}`: their own members were never masked, and some carry the
 * path of a file or the raw body of a request. Callers log the stack as a text beside them.
 */
export function logJson(value: unknown): string {
  return JSON.stringify(value, withoutErrorMembers);
}

export function isErrorObject(value: unknown): value is Error {
  return value instanceof Error || types.isNativeError(value);
}

/** `this` holds the value before its own `toJSON` ran, which for some errors lists everything they know. */
function withoutErrorMembers(this: unknown, key: string, value: unknown): unknown {
  const original = (this as Record<string, unknown>)[key];
  return isErrorObject(original) ? {} : value;
}
