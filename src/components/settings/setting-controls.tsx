import type { ReactElement, ReactNode } from 'react';
import type { SettingKey } from '../../../common/settings-defaults';
import { type Settings, settingOrDefault } from '../../lib/settings/settings';
import { Input, type InputProps } from '../ui/field';
import { type DraftOptions, useDraft } from './draft';

/** What every section of the settings gets. */
export type SectionProps = Pick<Settings, 'settings' | 'updateSetting'>;

/** Value and change handler of the control that shows a setting. */
export function settingBinder({ settings, updateSetting }: SectionProps) {
  return (key: SettingKey) => ({
    value: settingOrDefault(settings, key),
    onValueChange: (value: string) => updateSetting(key, value),
  });
}

/** The same for a switch, whose setting is stored as "1" and "0". */
export function switchBinder({ settings, updateSetting }: SectionProps) {
  return (key: SettingKey) => ({
    checked: settingOrDefault(settings, key) === '1',
    onCheckedChange: (on: boolean) => void updateSetting(key, on ? '1' : '0'),
  });
}

export function SettingsSectionHeading({ title }: { title: string }): ReactElement {
  return <h4 className="mt-5 mb-1.5 px-px text-sm font-medium text-muted-foreground">{title}</h4>;
}

export function SettingsCard({ children }: { children: ReactNode }): ReactElement {
  return <div className="divide-y rounded-lg border bg-card">{children}</div>;
}

export interface SettingsRowProps {
  title: ReactNode;
  description?: ReactNode;
  /** The control, which needs an accessible name of its own. */
  children: ReactNode;
}

export function SettingsRow({ title, description, children }: SettingsRowProps): ReactElement {
  return (
    <div className="flex min-h-11 items-center gap-x-6 gap-y-1.5 px-3 py-2 max-sm:flex-wrap">
      <div className="min-w-0 flex-1 max-sm:basis-48">
        <div className="font-medium">{title}</div>
        {description && <div className="max-w-130 text-xs text-muted-foreground">{description}</div>}
      </div>
      <div className="flex flex-none items-center gap-2">{children}</div>
    </div>
  );
}

export interface DebouncedSettingInputProps
  extends Omit<InputProps, 'value' | 'onChange'>,
    Pick<DraftOptions, 'accepts'> {
  value: string;
  /** With each pause in the typing, and when the user leaves the field. */
  onValueChange: (value: string) => unknown;
  /** Shown under a text that is not accepted. */
  rejection?: string;
}

export function DebouncedSettingInput({
  value,
  onValueChange,
  accepts,
  rejection,
  className,
  ...rest
}: DebouncedSettingInputProps): ReactElement {
  const draft = useDraft(value, onValueChange, { accepts });
  return (
    <div className="flex flex-col items-end gap-1">
      <Input
        {...rest}
        className={className ?? 'w-48'}
        value={draft.text}
        invalid={!draft.isValid}
        onChange={(event) => draft.edit(event.target.value)}
        onBlur={() => void draft.commit()}
        onKeyDown={(event) => event.key === 'Enter' && void draft.commit()}
      />
      {!draft.isValid && (
        <div role="alert" className="text-xs text-destructive">
          {rejection}
        </div>
      )}
    </div>
  );
}
