import { memo, type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConsentChoice } from '../../../common/ai/batch';
import { describeServerError } from '../../lib/client/api';
import { requestAiBatchStop } from '../../lib/jobs/runs';
import { notify } from '../../lib/shell/toast';
import { useField } from '../../lib/view/store';
import { type BatchFollower, useBatchFollower } from '../../processing/ai/batch-follower';
import { announceAiTaskFiles } from '../../processing/ai/file-news';
import { stopTask } from '../../processing/tasks/stopping';
import { taskUnderWay } from '../../processing/tasks/task-store';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { AiHintsDialog } from './AiHintsDialog';
import { generateWithHints, hints } from './entry-points';
import { useFollowWatch } from './follow-watch';

/** Follows the AI's work for the whole page. It shows nothing but the questions that this work brings up. */
export const AiProcessPanel = memo(function AiProcessPanel(): ReactElement {
  useEffect(announceAiTaskFiles, []);
  useFollowWatch();
  const follower = useBatchFollower();
  const request = useField(hints, 'request');
  return (
    <>
      <TakeoverDialog {...follower} />
      {request && (
        <AiHintsDialog
          key={request.defaultKeywords}
          defaultKeywords={request.defaultKeywords}
          fileCount={request.files.length}
          onConfirm={(keywords) => void generateWithHints(request, keywords)}
          onCancel={() => hints.set({ request: null })}
        />
      )}
    </>
  );
});

/** The question covers the panel's own Stop. A batch that no task of this page stands for is stopped directly. */
async function stopAi(): Promise<void> {
  const hasTask = taskUnderWay('ai')?.status === 'running';
  await stopTask('ai');
  if (!hasTask) await requestAiBatchStop();
}

function TakeoverDialog({ question, answer }: BatchFollower): ReactElement | null {
  const { t } = useTranslation('ai');
  if (!question) return null;
  const choose = (choice: ConsentChoice) => () =>
    void answer(choice).catch((error) => notify.error(describeServerError(error, t)));
  return (
    <Dialog
      open
      alert
      dismissible={false}
      closeButton={false}
      title={question.text}
      onClose={choose('cancel')}
    >
      <DialogBody className="empty:py-2">{null}</DialogBody>
      <DialogFooter>
        <Button className="me-auto" onClick={() => void stopAi()}>
          {t('common:button.stop')}
        </Button>
        <Button onClick={choose('cancel')}>{t('log.consentCancel')}</Button>
        <Button onClick={choose('always')}>{t('log.consentAlways')}</Button>
        <Button variant="primary" onClick={choose('once')}>
          {t('log.consentOnce')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
