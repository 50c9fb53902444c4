import type { MediaType } from './state';

/** The portal's names by id. */
export const CATEGORIES: Record<MediaType, Record<string, string>> = {
  photo: {
    26: 'Abstract',
    1: 'Animals/Wildlife',
    11: 'The Arts',
    3: 'Backgrounds/Textures',
    27: 'Beauty/Fashion',
    2: 'Buildings/Landmarks',
    4: 'Business/Finance',
    31: 'Celebrities',
    5: 'Education',
    6: 'Food and Drink',
    7: 'Healthcare/Medical',
    8: 'Holidays',
    10: 'Industrial',
    21: 'Interiors',
    22: 'Miscellaneous',
    12: 'Nature',
    9: 'Objects',
    25: 'Parks/Outdoor',
    13: 'People',
    14: 'Religion',
    15: 'Science',
    17: 'Signs/Symbols',
    18: 'Sports/Recreation',
    16: 'Technology',
    0: 'Transportation',
    24: 'Vintage',
  },
  video: {
    1: 'Animals/Wildlife',
    11: 'Art',
    3: 'Backgrounds/Textures',
    2: 'Buildings/Landmarks',
    4: 'Business/Finance',
    5: 'Education',
    6: 'Food and Drink',
    7: 'Health Care',
    8: 'Holidays',
    10: 'Industrial',
    12: 'Nature',
    9: 'Objects',
    13: 'People',
    14: 'Religion',
    15: 'Science',
    17: 'Signs/Symbols',
    18: 'Sports/Recreation',
    16: 'Technology',
    19: 'Transportation',
  },
};

/** Where the CSV importer has other words than the editor. */
const CSV_NAMES: Record<string, string> = {
  'The Arts': 'arts',
  Art: 'arts',
  'Health Care': 'healthcare/medical',
};

/** The importer knows a category in lower case only. */
export function categoryOfCsv(type: MediaType, word: string): string | undefined {
  const isMeant = (name: string) => word === name.toLowerCase() || word === CSV_NAMES[name];
  return Object.entries(CATEGORIES[type]).find(([, name]) => isMeant(name))?.[0];
}
