/** Keys of the cached answers that several rooms read or mark as stale. */

/** Matches the listing of every folder. */
export const ALL_FOLDER_CONTENTS = ['folder-contents'] as const;

/** Matches that of every agency. */
export const SUBMISSION_HISTORY = ['submission-history'] as const;

export const folderContentsKey = (folder: string | null) => [...ALL_FOLDER_CONTENTS, folder] as const;
