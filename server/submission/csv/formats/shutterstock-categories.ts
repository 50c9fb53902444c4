import { SHUTTERSTOCK_VIDEO_CATEGORIES } from '../../../../common/library/categories';

/** Shutterstock knows fewer categories for videos than for pictures. Empty when there is none for the name. */
export function resolveVideoCategory(category: string): string {
  return VIDEO_CATEGORIES.has(category) ? category : (VIDEO_CATEGORY_MAP.get(category) ?? '');
}

const VIDEO_CATEGORIES: ReadonlySet<string> = new Set(SHUTTERSTOCK_VIDEO_CATEGORIES);

/** The nearest video category of each of the others. */
const VIDEO_CATEGORY_MAP: ReadonlyMap<string, string> = new Map([
  ['Abstract', 'Backgrounds/Textures'],
  ['Beauty/Fashion', 'People'],
  ['Celebrities', 'People'],
  ['Interiors', 'Buildings/Landmarks'],
  ['Miscellaneous', 'Backgrounds/Textures'],
  ['Parks/Outdoor', 'Nature'],
  ['Vintage', 'Arts'],
]);
