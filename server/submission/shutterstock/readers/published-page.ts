/* A page of the published portfolio carries its files as JSON, at a place that the portal may change. */
import { isRecord } from '../../../../common/json';

export const DATA_SCRIPT = '<script id="__NEXT_DATA__"';

interface PublishedItem {
  id: string;
  originalFilename: string;
  uploadedDate: string | null;
  reviewDatetime: string | null;
}

/** None for a page without usable data. Never throws. */
export function extractPublishedItems(html: string): PublishedItem[] {
  const items = new Map<string, PublishedItem>();
  const visit = (value: unknown) => {
    if (isRecord(value) && value.id && value.originalFilename && 'uploadedDate' in value) {
      const id = String(value.id);
      if (!items.has(id)) {
        items.set(id, {
          id,
          originalFilename: String(value.originalFilename),
          uploadedDate: textOrNull(value.uploadedDate),
          reviewDatetime: textOrNull(value.reviewDatetime),
        });
      }
    }
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(visit);
  };
  try {
    visit(JSON.parse(new RegExp(`${DATA_SCRIPT}[^>]*>(.*?)</script>`, 's').exec(html)?.[1] ?? ''));
  } catch {
    return [];
  }
  return [...items.values()];
}

function textOrNull(value: unknown): string | null {
  return value === undefined || value === null ? null : String(value);
}
