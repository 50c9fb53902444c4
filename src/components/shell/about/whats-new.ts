/** What is new in this release, as About lists it: in English for every language. */
export const WHATS_NEW: readonly string[] = [
  'Add one-click Photo, Video, RAW, Ready and Incomplete filters above your thumbnails',
  'Add Move to… for folders, and New folder inside Move to…',
  'Add hiding the folder cards above your thumbnails',
  'Add a choice of date format for editorial descriptions',
  'Add Make debug log in About',
  'Improve Submission settings — now grouped by agency',
  'Improve folder moving — the thumbnails, Recent and Back follow the folder',
  'Improve Adobe and Shutterstock uploads — when there are same-name files',
  "Improve messages for a wrong upload password or Adobe's upload limit",
  'Fix same-name files in other folders being skipped on Submit',
  'Fix Pond5 sometimes not applying your titles and keywords',
];
