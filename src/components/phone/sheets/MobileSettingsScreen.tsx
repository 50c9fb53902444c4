import { type MouseEvent, type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flushPendingSettingWrites } from '../../../lib/client/pending-writes';
import {
  ADVANCED_SETTINGS_SECTIONS,
  SETTINGS_NAV_GROUPS,
  type SettingsSection,
} from '../../../lib/settings/sections';
import { useSettings } from '../../../lib/settings/settings';
import { AiModeSwitches } from '../../ai/setup/AiModeSwitches';
import { SECTION_BODIES } from '../../settings/SettingsDialog';
import { Button } from '../../ui/button';
import { Spinner } from '../../ui/spinner';
import { closeOverlay } from '../phone-state';
import { FullPage, ListRow } from './Sheet';

const MOBILE_SETTINGS_SECTIONS = SETTINGS_NAV_GROUPS.flatMap(({ items }) => items).filter(
  ({ id }) => id !== 'earningHistory',
);
const TAPS_TO_REVEAL = 5;

/** Leaving saves what was just typed. */
const leaving = (leave: () => void) => () => {
  void flushPendingSettingWrites();
  leave();
};

/** A list of the desktop's sections, and each on a page of its own. */
export function MobileSettingsScreen(): ReactElement {
  const { t } = useTranslation('settings');
  const { isLoading, ...section } = useSettings();
  const [shown, setShown] = useState<SettingsSection | null>(null);
  const [isAdvanced, setAdvanced] = useState(false);
  const taps = useRef(0);
  const countTap = ({ ctrlKey, metaKey }: MouseEvent) => {
    taps.current = ctrlKey || metaKey ? taps.current + 1 : 0;
    if (taps.current === TAPS_TO_REVEAL) setAdvanced(true);
  };

  const title = t('workspace:toolbar.settings');
  const Body = shown && SECTION_BODIES[shown.id];
  if (Body) {
    return (
      <FullPage
        title={title}
        heading={<h3 className="truncate">{t(shown.labelKey)}</h3>}
        onBack={leaving(() => setShown(null))}
      >
        <div key={shown.id} className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-3 *:flex-none">
          {shown.id === 'ai' && <AiModeSwitches {...section} />}
          <div>
            <Body {...section} showAdvanced={isAdvanced && shown.id !== 'ai'} />
          </div>
        </div>
      </FullPage>
    );
  }

  const listed = MOBILE_SETTINGS_SECTIONS.filter(
    ({ id }) => isAdvanced || !ADVANCED_SETTINGS_SECTIONS.includes(id),
  );
  return (
    <FullPage
      title={title}
      heading={
        <button type="button" tabIndex={-1} onClick={countTap}>
          {title}
        </button>
      }
      actions={
        <Button variant="ghost" className="font-semibold text-(--link)" onClick={closeOverlay}>
          {t('workspace:mobile.done')}
        </Button>
      }
      onClose={closeOverlay}
    >
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        {isLoading ? (
          <Spinner size={24} className="m-auto" />
        ) : (
          listed.map((item) => (
            <ListRow
              key={item.id}
              icon={<item.icon aria-hidden size={20} className="text-muted-foreground" />}
              label={t(item.labelKey)}
              onClick={() => setShown(item)}
            />
          ))
        )}
      </div>
      <p className="p-3 text-center text-xs text-muted-foreground">Corvalo</p>
    </FullPage>
  );
}
