/** What a page of the portal was built from: JSON, percent-encoded, in an assignment. Null when there is none. */
export function extractReactContext(html: string): unknown {
  const encoded = /window\.__react_context__\s*=\s*"([^"]+)"/.exec(html)?.[1];
  try {
    return encoded ? JSON.parse(decodeURIComponent(encoded)) : null;
  } catch {
    return null;
  }
}
