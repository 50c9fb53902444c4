import { useQuery, useQueryClient } from '@tanstack/react-query';
import {
  type ComponentType,
  type MouseEvent,
  type ReactElement,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import {
  ADVANCED_SETTINGS_SECTIONS,
  SETTINGS_NAV_GROUPS,
  type SettingsNavGroup,
  type SettingsSectionId,
} from '../../lib/settings/sections';
import { settingsQuery, useSettings } from '../../lib/settings/settings';
import { atFirstUse } from '../common/at-first-use';
import type { SectionProps } from '../common/setting-controls';
import { cn } from '../ui/cn';
import { Dialog } from '../ui/dialog';
import { ScrollArea } from '../ui/display';
import { Spinner } from '../ui/spinner';
import { makeDraggable } from './dialog-drag';
import { RestartRequiredDialog } from './RestartRequiredDialog';
import { rememberSettingsAtStart, restartDirtyState } from './restart-required';

const AiModeSwitches = atFirstUse(async () => (await import('../ai/setup/AiModeSwitches')).AiModeSwitches);

const sectionBody = (load: () => Promise<ComponentType<SectionProps>>) => atFirstUse(load, <Spinner />);

/** A section without a body is not listed. */
export const SECTION_BODIES: Partial<Record<SettingsSectionId, ComponentType<SectionProps>>> = {
  general: sectionBody(async () => (await import('./GeneralSettingsSection')).GeneralSettingsSection),
  appearance: sectionBody(
    async () => (await import('./appearance/AppearanceSettingsSection')).AppearanceSettingsSection,
  ),
  ai: sectionBody(async () => (await import('../ai/setup/AiSettingsSection')).AiSettingsSection),
  submission: sectionBody(
    async () => (await import('./agencies/SubmissionSettingsSection')).SubmissionSettingsSection,
  ),
  credentials: sectionBody(
    async () => (await import('./agencies/CredentialsSettingsSection')).CredentialsSettingsSection,
  ),
  ftp: sectionBody(async () => (await import('./ftp/FtpSettingsSection')).FtpSettingsSection),
  earningHistory: sectionBody(
    async () => (await import('./agencies/EarningHistorySection')).EarningHistorySection,
  ),
  server: sectionBody(async () => (await import('./remote/ServerSection')).ServerSection),
  developer: sectionBody(
    async () => (await import('./developer/DeveloperSettingsSection')).DeveloperSettingsSection,
  ),
};

const SECTIONS_WITH_SAVE_BUTTON: readonly SettingsSectionId[] = ['credentials', 'ftp'];
const FIRST_SECTION: SettingsSectionId = 'general';

interface SettingsDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Shown when the dialog opens, in place of the section that was shown last. */
  initialSection?: SettingsSectionId;
}

/**
 * The one place for the stored settings; each is saved as it changes. Stays mounted while it is closed: it knows
 * what the page started with, and asks for a restart when that has changed.
 */
export function SettingsDialog({ open, onOpenChange, initialSection }: SettingsDialogProps): ReactElement {
  const queryClient = useQueryClient();
  const [active, setActive] = useState(initialSection ?? FIRST_SECTION);
  useLayoutEffect(() => {
    if (open && initialSection) setActive(initialSection);
  }, [open, initialSection]);
  const [isAskingForRestart, setAskingForRestart] = useState(false);

  const { data, dataUpdatedAt } = useQuery(settingsQuery);
  useEffect(() => {
    // 0 is the map of an earlier visit, which this browser kept.
    if (data && dataUpdatedAt > 0) rememberSettingsAtStart(data);
  }, [data, dataUpdatedAt]);

  const close = async () => {
    const saved = flushPendingSettingWrites();
    onOpenChange(false);
    if (ADVANCED_SETTINGS_SECTIONS.includes(active)) setActive(FIRST_SECTION);
    await saved;
    const settings = queryClient.getQueryData(settingsQuery.queryKey);
    if (settings && restartDirtyState(settings).hasDirty) setAskingForRestart(true);
  };

  return (
    <>
      {open && <OpenDialog active={active} onActiveChange={setActive} onClose={() => void close()} />}
      <RestartRequiredDialog open={isAskingForRestart} onClose={() => setAskingForRestart(false)} />
    </>
  );
}

interface OpenDialogProps {
  active: SettingsSectionId;
  onActiveChange: (id: SettingsSectionId) => void;
  onClose: () => void;
}

/** Begins without the advanced sections each time. */
function OpenDialog({ active, onActiveChange, onClose }: OpenDialogProps): ReactElement {
  const { t } = useTranslation('settings');
  const { isLoading, ...section } = useSettings();
  const [isAdvanced, setAdvanced] = useState(false);
  const groups = listedGroups(isAdvanced);
  const shown = groups.flatMap(({ items }) => items).find(({ id }) => id === active);
  const Body = shown && SECTION_BODIES[shown.id];

  return (
    <Dialog
      open
      onClose={onClose}
      title={<Title onReveal={() => setAdvanced(true)} />}
      width={1100}
      className="h-[min(85vh,720px)] max-w-[92vw]"
    >
      <div className="mt-3 flex min-h-0 flex-1 border-t max-sm:flex-col">
        <nav className="flex-none overflow-auto bg-sidebar px-2 py-1 max-sm:flex max-sm:border-b sm:w-47.5 sm:border-e">
          {groups.map(({ labelKey, items }) => (
            <div key={labelKey} className="max-sm:flex sm:my-2">
              <div className="px-2 py-1 text-xs text-muted-foreground max-sm:hidden">{t(labelKey)}</div>
              {items.map(({ id, labelKey, icon: Icon }) => (
                <button
                  key={id}
                  type="button"
                  aria-current={id === active ? 'page' : undefined}
                  className={cn(
                    'flex h-7 items-center gap-2 rounded-md px-2 whitespace-nowrap hover:bg-hover sm:w-full',
                    id === active && 'bg-selected hover:bg-selected',
                  )}
                  onClick={() => onActiveChange(id)}
                >
                  <Icon className="size-3.5 flex-none" aria-hidden />
                  {t(labelKey)}
                </button>
              ))}
            </div>
          ))}
        </nav>
        <ScrollArea key={active} className="flex-1 px-3 py-4 [scrollbar-gutter:stable] sm:px-5">
          {isLoading && <Spinner />}
          {!isLoading && shown && Body && (
            <>
              <div className="mb-3 flex items-center justify-between gap-4">
                <div>
                  <h3 className="text-lg font-semibold">{t(shown.labelKey)}</h3>
                  <p className="text-sm text-muted-foreground">{t(shown.descriptionKey)}</p>
                </div>
                {shown.id === 'ai' && <AiModeSwitches {...section} showAdvanced={isAdvanced} />}
              </div>
              <Body {...section} showAdvanced={isAdvanced} />
            </>
          )}
        </ScrollArea>
      </div>
      <div className="flex flex-none justify-between border-t px-4 py-2 text-xs text-muted-foreground">
        <span>Corvalo</span>
        {!SECTIONS_WITH_SAVE_BUTTON.includes(active) && <span>{t('savedAutomatically')}</span>}
      </div>
    </Dialog>
  );
}

function listedGroups(isAdvanced: boolean): SettingsNavGroup[] {
  return SETTINGS_NAV_GROUPS.map(({ labelKey, items }) => ({
    labelKey,
    items: items.filter(
      ({ id }) => SECTION_BODIES[id] && (isAdvanced || !ADVANCED_SETTINGS_SECTIONS.includes(id)),
    ),
  })).filter(({ items }) => items.length > 0);
}

const CLICKS_TO_REVEAL = 5;

/** Its header moves the dialog. Clicks on the title itself, with Ctrl or Cmd, reveal the advanced sections. */
function Title({ onReveal }: { onReveal: () => void }): ReactElement {
  const { t } = useTranslation('workspace');
  const title = useRef<HTMLButtonElement>(null);
  const clicks = useRef(0);

  useEffect(() => {
    const dialog = title.current?.closest<HTMLElement>('[role="dialog"]');
    const header = title.current?.closest<HTMLElement>('.dialog-header');
    return dialog && header ? makeDraggable(dialog, header) : undefined;
  }, []);

  const countClick = ({ ctrlKey, metaKey }: MouseEvent) => {
    clicks.current = ctrlKey || metaKey ? clicks.current + 1 : 0;
    if (clicks.current === CLICKS_TO_REVEAL) onReveal();
  };

  return (
    <button ref={title} type="button" tabIndex={-1} onClick={countClick}>
      {t('toolbar.settings')}
    </button>
  );
}
