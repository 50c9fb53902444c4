import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { EmptyState } from '../../ui/display';
import { SEARCHED_FIELDS } from '../lists/in-folder-search';
import { useScreen } from '../state/screen-state';

/** Says where the search box has looked: the word may stand in a place that it leaves out. */
export function NoSearchMatch(): ReactElement {
  const { t } = useTranslation('workspace');
  const scope = useScreen('searchScope');
  const places = SEARCHED_FIELDS.filter(({ name }) => scope[name]).map(({ labelKey }) => t(labelKey));
  return (
    <EmptyState
      title={t('grid.noSearchMatch')}
      description={`${t('grid.searchIn')} ${places.join(', ') || '—'}`}
    />
  );
}
