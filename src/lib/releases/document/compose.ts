import { localDay } from '../../../../common/local-time';
import {
  EMPTY_MODEL,
  GENDER_OTHERS,
  type ModelFields,
  type ReleaseModel,
} from '../../../../common/releases/models';
import { sendRequest } from '../../client/api';
import { readFileAsDataUri } from '../data-uri';
import { modelPhotoUrl } from '../library';
import { type ReleaseCreatorFields, type ReleaseShootFields, renderReleaseHtml } from './release-template';

/** The day of signing is the one on the photographer's calendar, which east of Greenwich begins earlier. */
export async function composeReleaseDocument(
  models: readonly ReleaseModel[],
  creator: ReleaseCreatorFields,
  shoot: ReleaseShootFields,
): Promise<string> {
  const printed = models.map(async (model) => ({
    ...model,
    gender: printedGender(model),
    profileImageDataUri: await fetchPortraitDataUri(model),
  }));
  const dateSigned = localDay(new Date());
  return renderReleaseHtml({ creator, shoot, models: await Promise.all(printed), dateSigned });
}

/** The terms with an empty form, for a model to read before signing. */
export function composeBlankSpecimen(creator: ReleaseCreatorFields): string {
  return renderReleaseHtml({
    creator,
    shoot: { purpose: '', shootDate: '', shootCountry: '', shootStateProvince: '' },
    models: [{ ...EMPTY_MODEL, profileImageDataUri: '' }],
    dateSigned: '',
    specimen: true,
  });
}

const printedGender = ({ gender, genderOther }: ModelFields) =>
  gender === GENDER_OTHERS ? genderOther : gender;

/** A release is valid without its portrait. */
async function fetchPortraitDataUri({ id, profileImage }: ReleaseModel): Promise<string> {
  if (!profileImage) return '';
  try {
    const answer = await sendRequest(modelPhotoUrl(id, profileImage));
    return answer.ok ? await readFileAsDataUri(await answer.blob()) : '';
  } catch {
    return '';
  }
}
