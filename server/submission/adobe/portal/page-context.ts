/* File ids in the portal's own texts. */

export interface FileIdMapping {
  fileId: string;
  originalName: string;
}

/**
 * The uploads that a served page carries, in its order. Null for a page without a context, such as the sign-in
 * page: that says nothing of what is on the portal, and must not pass for an empty list.
 */
export function parsePageContext(html: string): FileIdMapping[] | null {
  const encoded = /window\.__react_context__\s*=\s*"(%7B[^"]*)"/.exec(html)?.[1];
  if (!encoded) return null;
  const entries = decodeURIComponent(encoded).matchAll(
    /"id":(\d{10}),.*?"originalName":"((?:[^"\\]|\\.)*)"/g,
  );
  // The name is a JSON string, in which an accent may stand as an escape.
  return [...entries].map(([, fileId = '', name]) => ({ fileId, originalName: JSON.parse(`"${name}"`) }));
}

/** The sidebar's buttons, whose words follow the names without a break. */
const TRAILING_TEXTS = ['Actions:', 'Erase all', 'Refresh auto', 'Edit', 'Delete'];

export function originalNamesIn(text: string, { hasTrailingText = false } = {}): string[] | undefined {
  let names = /Original name\(?s?\)?:\s*(.*)/i.exec(text)?.[1];
  if (names === undefined) return undefined;
  for (const trailing of hasTrailingText ? TRAILING_TEXTS : []) {
    const at: number = names.indexOf(trailing);
    if (at > 0) names = names.slice(0, at);
  }
  return splitList(names);
}

function splitList(text: string): string[] {
  return text.split(',').flatMap((item) => item.trim() || []);
}
