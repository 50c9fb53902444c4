import { SHUTTERSTOCK_CATEGORIES } from '../../../../common/library/categories';

type Category = (typeof SHUTTERSTOCK_CATEGORIES)[number];

/** What the model is told of each category, in the order of the prompts. A changed letter changes its answers. */
export const CATEGORY_DESCRIPTIONS: Readonly<Record<Category, string>> = {
  Abstract: 'for all defoucs, bokeh, blurry, abstract images',
  'Animals/Wildlife': 'for all natural scenes, landscapes, wildlife',
  Arts: 'for all artistic scenes, paintings, drawings only',
  'Backgrounds/Textures': 'for all abstract, texture, pattern images most case with "Abstract" category',
  'Beauty/Fashion': 'for all beauty, fashion, clothing scenes',
  'Buildings/Landmarks': 'for all structures, landmarks, cities, buildings, city streets',
  'Business/Finance': 'for all business scenes, finance, money, CBD',
  Celebrities: 'for all celebrity scenes, portraits, celebrities',
  Education: 'for all educational scenes, learning, education',
  'Food and Drink': 'for all food, drinks, recipes',
  'Healthcare/Medical': 'for all medical scenes, treatments, doctors',
  Holidays: 'for all holiday scenes, celebrations, events',
  Industrial: 'for all industrial scenes, factories, machinery',
  Interiors: 'for all indoor scenes, interiors, rooms',
  Miscellaneous: "for all other images that don't fit into other categories",
  Nature: 'for all natural scenes, landscapes, wildlife',
  Objects: 'for all objects, items, products',
  'Parks/Outdoor': 'for all outdoor scenes, parks, landscapes',
  People: 'for all human scenes, portraits, celebrities',
  Religion: 'for all religious scenes, churches, temples',
  Science: 'for all scientific scenes, experiments, research',
  'Signs/Symbols': 'for all signs, symbols, flags',
  'Sports/Recreation': 'for all sports, recreation scenes, activities',
  Technology: 'for all technological scenes, devices, inventions',
  Transportation: 'for all transportation scenes, vehicles, roads',
  Vintage: 'for all vintage scenes, old images, artifacts',
};

const CANONICAL_CATEGORIES: ReadonlySet<unknown> = new Set(SHUTTERSTOCK_CATEGORIES);

/** Agencies take these names to the letter only. */
function isValidCategory(value: unknown): value is Category {
  return CANONICAL_CATEGORIES.has(value);
}

export interface CategoryPair {
  category?: string;
  category2?: string;
}

/** The valid ones of two candidates. A second category never stands alone. */
export function categoryPair(first: unknown, second: unknown): CategoryPair {
  const [category, category2] = [first, second].filter(isValidCategory);
  return { ...(category && { category }), ...(category2 && { category2 }) };
}
