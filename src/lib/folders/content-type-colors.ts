import { useMemo } from 'react';
import type { FolderFlags } from '../../../common/library/records';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import type { SettingsMap } from '../settings/settings';
import { type ContentTypeColors, getWorkspaceGroup } from './folder-types';

type ColorSetting =
  'folderColor' | 'commercialColor' | 'editorialColor' | 'aiGeneratedColor' | 'illustrationColor';

/** The user's colours of the content types. A colour that was emptied is the default one again. */
export function useContentTypeColors(settings: SettingsMap): ContentTypeColors {
  return useMemo(() => {
    const colorOf = (key: ColorSetting) => settings[key] || SETTINGS_DEFAULTS[key];
    return {
      default: colorOf('folderColor'),
      commercial: colorOf('commercialColor'),
      editorial: colorOf('editorialColor'),
      aiGenerated: colorOf('aiGeneratedColor'),
      illustration: colorOf('illustrationColor'),
    };
  }, [settings]);
}

interface FolderContentType {
  /** Absent for a folder without a type. */
  label?: string;
  color: string;
}

export function folderContentTypeLabel(
  flags: Partial<FolderFlags> | undefined,
  colors: ContentTypeColors,
): FolderContentType {
  switch (getWorkspaceGroup(flags)) {
    case 'editorial':
      return { label: 'Editorial', color: colors.editorial };
    case 'ai':
      return { label: 'AI', color: colors.aiGenerated };
    case 'commercial':
      return { label: 'Commercial', color: colors.commercial };
    case 'illustration':
      return { label: 'Illustration', color: colors.illustration };
    default:
      return { color: colors.default };
  }
}

export function useFolderContentType(
  folder: string | null,
  flagsMap: Readonly<Record<string, FolderFlags>>,
  colors: ContentTypeColors,
  flagsLoading: boolean,
): FolderContentType & { flags?: FolderFlags; loading: boolean } {
  return useMemo(() => {
    const flags = folder === null ? undefined : flagsMap[folder];
    const loading = folder !== null && !flags && flagsLoading;
    return { ...folderContentTypeLabel(flags, colors), ...(flags && { flags }), loading };
  }, [folder, flagsMap, colors, flagsLoading]);
}
