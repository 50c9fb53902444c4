import { extname } from 'node:path';
import { twoDigits } from '../../common/local-time';

/** A4 in CSS pixels, 96 to the inch. */
export const PAGE_WIDTH_CSS = 794;
export const PAGE_HEIGHT = 1123;
/** The release sheet has no page margin. */
export const USABLE_PAGE_HEIGHT = PAGE_HEIGHT;
/** Device pixels to a CSS pixel in a page picture: the form's labels are only 7 pixels tall. */
export const JPG_SCALE = 3;

/** In device pixels. */
interface PageRectangle {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** At least one page; the last covers only what is left. */
export function planPages(contentHeightCss: number, usableHeightCss: number, scale: number): PageRectangle[] {
  const height = Math.max(1, Math.ceil(contentHeightCss));
  const usable = Math.max(1, Math.floor(usableHeightCss));
  return Array.from({ length: Math.ceil(height / usable) }, (_, index) => ({
    left: 0,
    top: Math.round(index * usable * scale),
    width: Math.round(PAGE_WIDTH_CSS * scale),
    height: Math.round(Math.min(usable, height - index * usable) * scale),
  }));
}

/** "-02", "-03" and so on are how the library knows further pages of one document. */
export function pagePath(outputPath: string, pageIndex: number): string {
  if (pageIndex === 0) return outputPath;
  const extension = extname(outputPath);
  return `${outputPath.slice(0, outputPath.length - extension.length)}-${twoDigits(pageIndex + 1)}${extension}`;
}
