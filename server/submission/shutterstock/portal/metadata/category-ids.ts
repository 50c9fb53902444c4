/* The portal's writes take categories only as ids. Photos and videos have names and ids of their own. */

const PHOTO_CATEGORY_IDS: Readonly<Record<string, string>> = {
  Abstract: '26',
  'Animals/Wildlife': '1',
  'The Arts': '11',
  'Backgrounds/Textures': '3',
  'Beauty/Fashion': '27',
  'Buildings/Landmarks': '2',
  'Business/Finance': '4',
  Celebrities: '31',
  Education: '5',
  'Food and Drink': '6',
  'Healthcare/Medical': '7',
  Holidays: '8',
  Industrial: '10',
  Interiors: '21',
  Miscellaneous: '22',
  Nature: '12',
  Objects: '9',
  'Parks/Outdoor': '25',
  People: '13',
  Religion: '14',
  Science: '15',
  'Signs/Symbols': '17',
  'Sports/Recreation': '18',
  Technology: '16',
  Transportation: '0',
  Vintage: '24',
};

const VIDEO_CATEGORY_IDS: Readonly<Record<string, string>> = {
  'Animals/Wildlife': '1',
  Art: '11',
  'Backgrounds/Textures': '3',
  'Buildings/Landmarks': '2',
  'Business/Finance': '4',
  Education: '5',
  'Food and Drink': '6',
  'Health Care': '7',
  Holidays: '8',
  Industrial: '10',
  Nature: '12',
  Objects: '9',
  People: '13',
  Religion: '14',
  Science: '15',
  'Signs/Symbols': '17',
  'Sports/Recreation': '18',
  Technology: '16',
  Transportation: '19',
};

const PHOTO_INDEX = indexOf(PHOTO_CATEGORY_IDS);
// The CSV for videos says "Arts".
const VIDEO_INDEX = indexOf(VIDEO_CATEGORY_IDS).set('arts', VIDEO_CATEGORY_IDS.Art as string);

/** Never guesses: a name that the table lacks comes back as it was given. */
export function resolveCategoryIds(
  names: readonly string[],
  isVideo: boolean,
): { ids: string[]; unresolved: string[] } {
  const index = isVideo ? VIDEO_INDEX : PHOTO_INDEX;
  const ids: string[] = [];
  const unresolved: string[] = [];
  for (const name of names) {
    // "Healthcare/Medical" is "Health Care" among the videos.
    const id = index.get(normKey(name)) ?? index.get(normKey(name.replace(/\/.*/s, '')));
    if (id === undefined) unresolved.push(name);
    else ids.push(id);
  }
  return { ids, unresolved };
}

function indexOf(table: Readonly<Record<string, string>>): Map<string, string> {
  return new Map(Object.entries(table).map(([name, id]) => [normKey(name), id]));
}

function normKey(name: string): string {
  return name
    .toLowerCase()
    .replace(/^the\s+/, '')
    .replace(/[^a-z0-9]/g, '');
}
