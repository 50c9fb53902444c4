/**
 * An address setting may list several, separated by ";", also as a Chinese keyboard types it. Of two that differ only in
 * case the first stays.
 */
export function parseEndpoints(raw: string): string[] {
  const endpoints = new Map<string, string>();
  for (const piece of raw.split(/[;；]/)) {
    const endpoint = piece.trim();
    if (endpoint && !endpoints.has(endpoint.toLowerCase())) endpoints.set(endpoint.toLowerCase(), endpoint);
  }
  return [...endpoints.values()];
}

export function firstEndpoint(raw: string): string {
  return parseEndpoints(raw)[0] ?? raw;
}

/** The address as a path is put behind it. */
export function baseUrl(url: string): string {
  return url.replace(/\/+$/, '');
}
