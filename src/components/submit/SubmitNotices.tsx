/*
 * Draws the warnings about an agency's submission limits and about dry runs. Each notice works out
 * from the current status or settings whether it has something to say, and returns null if not, so
 * a caller can place it without a condition.
 */
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import {
  type SubmitNoticeLine,
  submitLimitLines,
  useSubmitLimitStatus,
} from '../../lib/agencies/submit-limits';
import { useSettings } from '../../lib/settings/settings';
import { runOptionsOf } from '../../processing/submit/run-options';
import { agencyDisplayName } from '../../processing/tasks/agency/run-messages';
import { Notice } from '../ui/display';

/* What the user should know before confirming a submission. No notice stands in its way. */

interface NoticeProps {
  agency: TrackedAgency;
}

/**
 * Appended to a text's key: a photo line reads "quotaPhoto" or "headPhoto", and a line without a
 * media type plain "quota" or "head".
 */
const KEY_ENDINGS = { photo: 'Photo', video: 'Video' };

export function SubmitLimitNotice({
  agency,
  files,
}: NoticeProps & { files: readonly { name: string }[] }): ReactElement | null {
  const { t, i18n } = useTranslation('operate', { keyPrefix: 'submitLimitNotice' });
  // The status hook is called as an argument and so runs on each render. It must stay above the
  // early return.
  const lines = submitLimitLines(agency, useSubmitLimitStatus(agency), files);
  if (lines.length === 0) return null;
  const name = agencyDisplayName(agency);
  // A line with `at` is told with its date, one without is told as a quota with its own fields as
  // values. The agency's display name comes last in that spread, so it wins over a field of the
  // same name.
  const sentence = (line: SubmitNoticeLine) => {
    const ending = line.mediaType ? KEY_ENDINGS[line.mediaType] : '';
    if (!('at' in line)) return t(`quota${ending}`, { ...line, agency: name });
    const date = new Date(line.at).toLocaleDateString(i18n.language, { dateStyle: 'medium' });
    return t(`head${ending}`, { agency: name, date });
  };
  return (
    <Notice tone="danger">
      {lines.map(sentence).map((text) => (
        <p key={text} className="font-semibold">
          {text}
        </p>
      ))}
      <p>{t('body')}</p>
    </Notice>
  );
}

export function AutoSubmitOffNotice({ agency }: NoticeProps): ReactElement | null {
  const { t } = useTranslation('operate', { keyPrefix: 'autoSubmitOffNotice' });
  // The hook runs before the condition is judged, so the early return does not change the order of
  // hooks. The notice shows only while the run options come out as a dry run.
  if (!runOptionsOf(useSettings().settings).dryRun) return null;
  const values = { agency: agencyDisplayName(agency) };
  return (
    <Notice tone="danger">
      <p className="font-semibold">{t('head', values)}</p>
      <ul className="mt-1 list-disc ps-4">
        {['notMarked', 'noId', 'noTracking'].map((key) => (
          <li key={key}>{t(key, values)}</li>
        ))}
      </ul>
    </Notice>
  );
}
