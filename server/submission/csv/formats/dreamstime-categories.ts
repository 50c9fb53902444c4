/** Abstract: Backgrounds. Dreamstime refuses a row without a category, and its texts are lost with it. */
const DREAMSTIME_FALLBACK_CATEGORY = 112;
/** Illustrations & Clipart: AI generated. */
const DREAMSTIME_AI_GENERATED_CATEGORY = 212;

interface DreamstimeCategories {
  cat1: number;
  /** Never the same as the first. */
  cat2: number | null;
}

/** An AI-generated file is declared as such first. A second category never moves up into an empty first place. */
export function resolveDreamstimeCategories(
  category: string,
  category2: string,
  aiGenerated = false,
): DreamstimeCategories {
  const subject = lookUp(category);
  if (aiGenerated) return { cat1: DREAMSTIME_AI_GENERATED_CATEGORY, cat2: subject };
  const cat1 = subject ?? DREAMSTIME_FALLBACK_CATEGORY;
  const cat2 = lookUp(category2);
  return { cat1, cat2: cat2 === cat1 ? null : cat2 };
}

function lookUp(name: string): number | null {
  return CATEGORY_TO_DREAMSTIME.get(name.trim().toLowerCase()) ?? null;
}

/** The most general leaf of the group that fits. The last two names are only found in older libraries. */
const CATEGORY_TO_DREAMSTIME: ReadonlyMap<string, number> = new Map([
  ['abstract', 112], // Abstract: Backgrounds
  ['animals/wildlife', 168], // Animals: Wildlife
  ['arts', 163], // Illustrations & Clipart: Illustrations
  ['backgrounds/textures', 141], // Abstract: Textures
  ['beauty/fashion', 175], // People: Cosmetic & Makeup
  ['buildings/landmarks', 70], // Arts & Architecture: Landmarks
  ['business/finance', 80], // Business: Finance
  ['celebrities', 178], // Editorial: Celebrities
  ['education', 150], // Industries: Education
  ['food and drink', 127], // Industries: Food & Beverages
  ['healthcare/medical', 92], // Industries: Healthcare & Medical
  ['holidays', 202], // Holidays: Other
  ['industrial', 100], // Industries: Manufacturing
  ['interiors', 73], // Arts & Architecture: Indoor
  ['miscellaneous', 145], // Objects: Other
  ['nature', 146], // Nature: Landscapes
  ['objects', 144], // Objects: Still life
  ['parks/outdoor', 146], // Nature: Landscapes
  ['people', 162], // People: Portraits
  ['religion', 128], // Abstract: Religion
  ['science', 209], // Technology: Science
  ['signs/symbols', 145], // Objects: Other
  ['sports/recreation', 157], // Industries: Sports
  ['technology', 129], // Technology: Electronics
  ['transportation', 98], // Industries: Transportation
  ['vintage', 152], // Objects: Retro
  ['the environment', 99], // Industries: Environment
  ['states of mind', 159], // People: Expressions
  ['hobbies and leisure', 136], // Industries: Entertainment
  ['plants and flowers', 25], // Nature: Flowers & Gardens
  ['editorial', 179], // Editorial: Events
  ['indoor', 73], // Arts & Architecture: Indoor
  ['healthcare/finance', 92], // Industries: Healthcare & Medical
]);
