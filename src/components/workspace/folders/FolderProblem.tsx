import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../../lib/client/api';
import { SourceUnavailableNotice } from '../../common/source-unavailable';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/display';
import { canActOnFolder, FolderNotFoundNotice } from './source-guard';

/** Each notice shows for its own kind of error. */
export function FolderProblem({
  error,
  onRetry,
}: {
  error: Error | null;
  onRetry: () => unknown;
}): ReactElement {
  const { t } = useTranslation('common');
  const retry = () => void onRetry();
  const isKnown = !canActOnFolder(null, error) || error?.name === 'SourceUnavailableError';
  return (
    <div className="min-h-0 flex-1 overflow-auto p-3">
      <SourceUnavailableNotice error={error} onRetry={retry} />
      <FolderNotFoundNotice error={error} onRetry={retry} />
      {!isKnown && (
        <div role="alert">
          <Notice tone="danger" className="select-text">
            <p>{describeServerError(error, t)}</p>
            <Button size="sm" className="mt-2" onClick={retry}>
              {t('button.retry')}
            </Button>
          </Notice>
        </div>
      )}
    </div>
  );
}
