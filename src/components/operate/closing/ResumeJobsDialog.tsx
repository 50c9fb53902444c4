import { type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { describeServerError } from '../../../lib/client/api';
import { shortFolderLabel } from '../../../lib/files/paths';
import { notify } from '../../../lib/shell/toast';
import type { InterruptedJobs } from '../../../processing/interrupted-jobs';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { ScrollArea } from '../../ui/display';

/** Stays until it is answered. */
export function ResumeJobsDialog({ jobs, resume, discard }: InterruptedJobs): ReactElement {
  const { t } = useTranslation('operate');
  const [isAsking, setAsking] = useState(false);
  // A hasty Enter must not throw the work away.
  const resumeButton = useRef<HTMLButtonElement>(null);
  const answer = (send: () => Promise<void>) => async () => {
    setAsking(true);
    await send().catch((error) => notify.error(describeServerError(error, t)));
    setAsking(false);
  };
  return (
    <Dialog
      open={jobs.length > 0}
      onClose={() => {}}
      title={t('resume.title')}
      description={t('resume.message')}
      closeButton={false}
      dismissible={false}
      initialFocus={resumeButton}
      alert
    >
      <DialogBody>
        <ScrollArea tabIndex={0} className="max-h-60 rounded-md border">
          <ul className="divide-y">
            {jobs.map(({ id, folder, agency, intent, totalFiles }) => (
              <li key={id} className="px-3 py-1.5">
                <div className="truncate font-medium" title={folder}>
                  {shortFolderLabel(folder)}
                </div>
                <div className="text-sm text-muted-foreground">
                  {agency ? t(AGENCY_LABEL_KEYS[agency]) : intent} ·{' '}
                  {t('resume.files', { count: totalFiles })}
                </div>
              </li>
            ))}
          </ul>
        </ScrollArea>
      </DialogBody>
      <DialogFooter>
        <Button disabled={isAsking} onClick={answer(discard)}>
          {t('common:button.discard')}
        </Button>
        <Button ref={resumeButton} variant="primary" disabled={isAsking} onClick={answer(resume)}>
          {t('common:button.resume')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
