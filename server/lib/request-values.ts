/** What a request carries may be of any type; these give a route the type it works with. */

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Nothing unless the value is a list of texts only: half a list must not be taken for the whole. */
export function textListOf(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string') ? value : undefined;
}
