import { extname } from 'node:path';
import { twoDigits } from '../../common/local-time';

/** A4 in CSS pixels, 96 to the inch. */
export const PAGE_WIDTH_CSS = 794;
export const PAGE_HEIGHT = 1123;
/** Device pixels to a CSS pixel in a page picture: the form's labels are only 7 pixels tall. */
export const JPG_SCALE = 3;

/** At least one page; the last covers only what is left. In CSS pixels. */
export function planPages(contentHeightCss: number): { top: number; height: number }[] {
  const height = Math.max(1, Math.ceil(contentHeightCss));
  return Array.from({ length: Math.ceil(height / PAGE_HEIGHT) }, (_, index) => ({
    top: index * PAGE_HEIGHT,
    height: Math.min(PAGE_HEIGHT, height - index * PAGE_HEIGHT),
  }));
}

/** "-02", "-03" and so on are how the library knows further pages of one document. */
export function pagePath(outputPath: string, pageIndex: number): string {
  if (pageIndex === 0) return outputPath;
  const extension = extname(outputPath);
  return `${outputPath.slice(0, outputPath.length - extension.length)}-${twoDigits(pageIndex + 1)}${extension}`;
}
