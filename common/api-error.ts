import type { SourceState } from './library/records';

/** The code of every answer about a workspace that is away. */
export const SOURCE_UNAVAILABLE_CODE = 'folders.sourceUnavailable';

/** The code of the one answer to an edit after which trying again is of no use: its photo is gone. */
export const FILE_GONE_CODE = 'metadata.fileGone';

/** The code of every refusal of a press whose file has left its path since it was chosen. */
export const FILE_LEFT_CODE = 'files.leftSinceChosen';

/** On the answer to a press that went on without such files: their names, each encoded as for an address. */
export const LEFT_OUT_HEADER = 'X-Left-Out';

/** What an error answer may say besides its code: the unavailable source, the form field, values for the text. */
export interface ApiErrorDetails {
  root?: string;
  state?: SourceState;
  field?: string;
  params?: Record<string, string | number>;
}

/** The JSON body of every refusal and failure of the API. The page translates `code`. */
export interface ApiErrorBody {
  error: { code: string; message?: string } & ApiErrorDetails;
}
