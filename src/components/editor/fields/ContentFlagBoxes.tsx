import type { CSSProperties, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { ForcedFlags } from '../../../../common/library/records';
import { useContentTypeColors } from '../../../lib/folders/content-type-colors';
import { useSettings } from '../../../lib/settings/settings';
import { Checkbox } from '../../ui/choices';

export const CONTENT_FLAGS = ['editorial', 'illustration', 'aiGenerated'] as const;

export type ContentFlag = (typeof CONTENT_FLAGS)[number];
type FlagValues = Record<ContentFlag, boolean>;

interface ContentFlagBoxesProps {
  values: FlagValues;
  /** Flags on which several files differ. */
  mixed?: ReadonlySet<string>;
  /** Flags that the folder decides. */
  forced?: ForcedFlags;
  onEdit: (changes: Partial<FlagValues>) => void;
  disabled?: boolean;
}

export function ContentFlagBoxes({
  values,
  mixed,
  forced = {},
  onEdit,
  disabled = false,
}: ContentFlagBoxesProps): ReactElement {
  const { t } = useTranslation('workspace');
  const colors = useContentTypeColors(useSettings().settings);
  return (
    <div className="flex flex-wrap gap-x-4">
      {CONTENT_FLAGS.map((flag) => (
        <FlagCheckbox
          key={flag}
          label={t(`metadata.${flag}`)}
          checked={values[flag]}
          mixed={mixed?.has(flag)}
          accentColor={colors[flag]}
          disabled={disabled || forced[flag]}
          tooltip={forced[flag] && t('metadata.setByFolder')}
          onChange={(checked) => onEdit(flagChanges(flag, checked))}
        />
      ))}
    </div>
  );
}

/** Agencies take no picture as both editorial and generated. */
function flagChanges(flag: ContentFlag, checked: boolean): Partial<FlagValues> {
  if (checked && flag === 'editorial') return { editorial: true, aiGenerated: false };
  if (checked && flag === 'aiGenerated') return { aiGenerated: true, editorial: false };
  return { [flag]: checked };
}

interface FlagCheckboxProps {
  label: string;
  checked: boolean;
  mixed?: boolean;
  onChange: (checked: boolean) => void;
  /** The box takes it, and while it is ticked the text too. */
  accentColor?: string;
  disabled?: boolean;
  tooltip?: string;
}

export function FlagCheckbox({
  label,
  checked,
  mixed = false,
  onChange,
  accentColor,
  disabled,
  tooltip,
}: FlagCheckboxProps): ReactElement {
  const isTicked = checked && !mixed;
  return (
    <span title={tooltip} style={accentColor ? ({ '--primary': accentColor } as CSSProperties) : undefined}>
      <Checkbox checked={mixed ? 'indeterminate' : checked} onCheckedChange={onChange} disabled={disabled}>
        <span style={isTicked && accentColor ? { color: accentColor } : undefined}>{label}</span>
      </Checkbox>
    </span>
  );
}
