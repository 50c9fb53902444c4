/** The stock categories a file can have, by the names that Shutterstock gives them. */
export const SHUTTERSTOCK_CATEGORIES = [
  'Abstract',
  'Animals/Wildlife',
  'Arts',
  'Backgrounds/Textures',
  'Beauty/Fashion',
  'Buildings/Landmarks',
  'Business/Finance',
  'Celebrities',
  'Education',
  'Food and Drink',
  'Healthcare/Medical',
  'Holidays',
  'Industrial',
  'Interiors',
  'Miscellaneous',
  'Nature',
  'Objects',
  'Parks/Outdoor',
  'People',
  'Religion',
  'Science',
  'Signs/Symbols',
  'Sports/Recreation',
  'Technology',
  'Transportation',
  'Vintage',
] as const;

const PHOTOS_ONLY: ReadonlySet<string> = new Set([
  'Abstract',
  'Beauty/Fashion',
  'Celebrities',
  'Interiors',
  'Miscellaneous',
  'Parks/Outdoor',
  'Vintage',
]);

export const SHUTTERSTOCK_VIDEO_CATEGORIES = SHUTTERSTOCK_CATEGORIES.filter((name) => !PHOTOS_ONLY.has(name));
