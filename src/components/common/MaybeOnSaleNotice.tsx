import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { areOlderThanLibrary } from '../../lib/folders/workspaces';
import { Notice } from '../ui/display';
import { keyInLayout } from './layout-text';

export function MaybeOnSaleNotice({ files }: { files: readonly EnrichedFile[] }): ReactElement | null {
  const { t } = useTranslation('operate');
  if (!areOlderThanLibrary(files)) return null;
  return <Notice tone="warning">{t(keyInLayout('submit.maybeOnSale'))}</Notice>;
}
