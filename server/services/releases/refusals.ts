/* The sentences that more than one way into the library refuses with. */
import type { ReleaseRefusal } from '../../../common/releases/generation';
import type { ReleaseModel } from '../../../common/releases/models';
import { findAbsentFolder } from './model-folders';

export const NOT_A_SHOOT_DATE = 'The shoot date must be a real date, as YYYY-MM-DD';

/** Why nothing may be written for this model now, if so. */
export function absentFolderRefusal(model: ReleaseModel): ReleaseRefusal | undefined {
  const folder = findAbsentFolder(model);
  if (!folder) return undefined;
  return {
    error: `The folder ${folder} with the signed releases is not there. Put it back, or create it empty if they are gone for good.`,
  };
}
