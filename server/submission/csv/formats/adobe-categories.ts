/** Graphic Resources. */
const DEFAULT_CATEGORY = 8;

/** Adobe Stock's number for a category name. A part of a known name, or a text that holds one, finds it too. */
export function resolveAdobeCategory(category: string | null | undefined): number {
  const name = category?.trim().toLowerCase();
  if (!name) return DEFAULT_CATEGORY;
  return (
    CATEGORY_MAP.get(name) ??
    [...CATEGORY_MAP].find(([key]) => key.includes(name) || name.includes(key))?.[1] ??
    DEFAULT_CATEGORY
  );
}

/** The order decides between partial matches. */
const CATEGORY_MAP: ReadonlyMap<string, number> = new Map([
  ['animals/wildlife', 1],
  ['buildings/landmarks', 2],
  ['interiors', 2],
  ['business/finance', 3],
  ['the environment', 5],
  ['states of mind', 6],
  ['food and drink', 7],
  ['backgrounds/textures', 8],
  ['objects', 8],
  ['signs/symbols', 8],
  ['hobbies and leisure', 9],
  ['industrial', 10],
  ['nature', 11],
  ['parks/outdoor', 11],
  ['beauty/fashion', 12],
  ['education', 12],
  ['vintage', 12],
  ['miscellaneous', 12],
  ['people', 13],
  ['celebrities', 13],
  ['plants and flowers', 14],
  ['arts', 15],
  ['religion', 15],
  ['healthcare/medical', 16],
  ['science', 16],
  ['editorial', 17],
  ['sports/recreation', 18],
  ['technology', 19],
  ['transportation', 20],
  ['holidays', 21],
]);
