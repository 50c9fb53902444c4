/*
 * Describes the settings navigation as static data: groups in display order, with sections that
 * carry an id, two text keys and an icon. The entries come from one helper that derives the text
 * keys from the id, so a new section needs its texts under those keys.
 */
import {
  Bot,
  Code,
  FolderUp,
  History,
  KeyRound,
  type LucideIcon,
  Palette,
  Send,
  Server,
  SlidersHorizontal,
} from 'lucide-react';

export type SettingsSectionId =
  | 'general'
  | 'appearance'
  | 'ai'
  | 'submission'
  | 'credentials'
  | 'ftp'
  | 'earningHistory'
  | 'server'
  | 'developer';

/** Labels and descriptions are keys of the settings texts. */
export interface SettingsSection {
  id: SettingsSectionId;
  labelKey: string;
  descriptionKey: string;
  icon: LucideIcon;
}

export interface SettingsNavGroup {
  labelKey: string;
  items: SettingsSection[];
}

export const SETTINGS_NAV_GROUPS: readonly SettingsNavGroup[] = [
  {
    labelKey: 'nav.group.app',
    items: [section('general', SlidersHorizontal), section('appearance', Palette)],
  },
  { labelKey: 'nav.group.ai', items: [section('ai', Bot, 'nav.aiPipeline')] },
  {
    labelKey: 'nav.group.microstock',
    items: [
      section('submission', Send),
      section('credentials', KeyRound),
      section('ftp', FolderUp),
      section('earningHistory', History),
    ],
  },
  { labelKey: 'nav.group.system', items: [section('server', Server), section('developer', Code)] },
];

/** Listed only in the dialog's advanced mode. */
export const ADVANCED_SETTINGS_SECTIONS: readonly SettingsSectionId[] = ['ftp', 'developer'];

/**
 * A function declaration, because the groups above call it while the module loads. 'ftp' gives
 * 'nav.ftp' and 'nav.desc.ftp'; 'ai' replaces its label key but keeps 'nav.desc.ai'.
 */
function section(id: SettingsSectionId, icon: LucideIcon, labelKey = `nav.${id}`): SettingsSection {
  return { id, labelKey, descriptionKey: `nav.desc.${id}`, icon };
}
