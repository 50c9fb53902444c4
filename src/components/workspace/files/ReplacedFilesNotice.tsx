import { useQueryClient } from '@tanstack/react-query';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../../common/library/records';
import { describeServerError } from '../../../lib/client/api';
import { answerReplaced, invalidateFolderContentsOf } from '../../../lib/files/files';
import { numbersOf } from '../../../lib/files/numbers';
import { parentFolderOf } from '../../../lib/files/paths';
import { notify } from '../../../lib/shell/toast';
import { tellOfQuestion } from '../../../processing/submit/auto-submit';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { Button } from '../../ui/button';
import { guarded } from '../state/questions';
import { renumber } from '../state/selection';

const NAMES_SHOWN = 3;

/** Stands above the files and asks about those that another program may have put into the places of others. */
export function ReplacedFilesNotice({ files }: { files?: readonly EnrichedFile[] }): ReactElement | null {
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  const [isBusy, setIsBusy] = useState(false);
  /** Those that were named when "New files" was pressed. */
  const [chosen, setChosen] = useState<readonly EnrichedFile[]>();
  const doubtful = files?.filter(({ mayBeNew }) => mayBeNew) ?? [];
  if (doubtful.length === 0) return null;

  const answer = async (about: readonly EnrichedFile[], areNew: boolean) => {
    setChosen(undefined);
    setIsBusy(true);
    const numbers = await answerReplaced(about, areNew).catch((error) => {
      notify.error(describeServerError(error, t));
    });
    if (numbers) tellOfQuestion(parentFolderOf(about[0]!.path), false);
    const takeOver = () => renumber(numbersOf(about) ?? {}, numbers ?? {});
    takeOver();
    await invalidateFolderContentsOf(
      queryClient,
      about.map(({ path }) => path),
    );
    // Whoever was selected before the list was read again has the old number, too.
    takeOver();
    setIsBusy(false);
  };
  return (
    <div
      role="status"
      className="flex flex-none flex-wrap items-center gap-2 border-b bg-warning/15 px-3 py-1.5 text-sm"
    >
      <span className="min-w-0 flex-1 basis-72 break-words">
        {t('replaced.question', { names: shortList(doubtful.map(({ name }) => name)) })}
      </span>
      <div className="flex gap-2">
        <Button size="sm" busy={isBusy} onClick={guarded(() => setChosen(doubtful))}>
          {t('replaced.new')}
        </Button>
        <Button size="sm" disabled={isBusy} onClick={() => void answer(doubtful, false)}>
          {t('replaced.same')}
        </Button>
      </div>
      <ConfirmDialog
        open={chosen !== undefined}
        title={t('replaced.forget')}
        description={t('replaced.moreToCome')}
        confirmLabel={t('replaced.new')}
        variant="destructive"
        defaultToCancel
        onConfirm={() => void answer(chosen ?? [], true)}
        onCancel={() => setChosen(undefined)}
      />
    </div>
  );
}

function shortList(names: readonly string[]): string {
  const shown = names.slice(0, NAMES_SHOWN).join(', ');
  return names.length > NAMES_SHOWN ? `${shown} … (${names.length})` : shown;
}
