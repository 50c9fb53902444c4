/* A page of the published portfolio carries its files as JSON, at a place that the portal may change. */
import { isRecord } from '../../../../common/json';
import { isSignedOutAnswer } from '../../browser/login-page';
import { LoginRequiredError, type RawPageResponse } from '../../browser/page-reads';
import type { MediaType } from '../portal/media';

const DATA_SCRIPT = '<script id="__NEXT_DATA__"';

export const PUBLISHED_PER_PAGE = 100;

export function publishedPath(mediaType: MediaType): string {
  return `/portfolio/published/${mediaType}?sortOrder=newest`;
}

interface PublishedItem {
  id: string;
  originalFilename: string;
  uploadedDate: string | null;
  reviewDatetime: string | null;
}

/** Throws for a page that holds no files for another reason than the end of the list. */
export function publishedItemsOf(
  answer: RawPageResponse,
  mediaType: MediaType,
  number: number,
  needsData: boolean,
): PublishedItem[] {
  const { status, text: html } = answer;
  if (isSignedOutAnswer(answer)) throw new LoginRequiredError('SS');
  // The page behind the last one, which was full.
  if (status === 404 && !needsData) return [];
  if (status >= 400) {
    throw new Error(`Shutterstock portfolio ${mediaType} page ${number} failed with HTTP ${status}.`);
  }
  // A signed-in portfolio page always has it.
  if (needsData && !html.includes(DATA_SCRIPT)) throw new LoginRequiredError('SS');
  return extractPublishedItems(html);
}

/** None for a page without usable data. Never throws. */
function extractPublishedItems(html: string): PublishedItem[] {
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
