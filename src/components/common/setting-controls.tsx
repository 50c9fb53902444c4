import type { ReactElement, ReactNode } from 'react';
import type { SettingKey } from '../../../common/settings-defaults';
import { type Settings, settingOrDefault } from '../../lib/settings/settings';
import { Switch } from '../ui/choices';
import { cn } from '../ui/cn';
import { Input, type InputProps } from '../ui/field';
import { type DraftOptions, useDraft } from './draft';

/** What every section of the settings gets. */
export interface SectionProps extends Pick<Settings, 'settings' | 'updateSetting'> {
  /** The user has revealed the advanced mode. */
  showAdvanced?: boolean;
}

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

interface SettingsSectionHeadingProps {
  title: string;
  /** Class names. */
  dotColor?: string;
  titleColor?: string;
}

export function SettingsSectionHeading(props: SettingsSectionHeadingProps): ReactElement {
  const { title, dotColor, titleColor = 'text-muted-foreground' } = props;
  return (
    <h4 className={cn('mt-5 mb-1.5 flex items-center gap-1.5 px-px text-sm font-medium', titleColor)}>
      {dotColor && <span className={cn('size-2 rounded-full', dotColor)} />}
      {title}
    </h4>
  );
}

/** Above one of several cards under a heading. */
export function SettingsGroupCaption({ children }: { children: string }): ReactElement {
  return <div className="mt-2.5 mb-1 px-px text-xs text-muted-foreground">{children}</div>;
}

export function SettingsCard({
  className,
  children,
}: {
  className?: string;
  children: ReactNode;
}): ReactElement {
  return <div className={cn('divide-y rounded-lg border bg-card', className)}>{children}</div>;
}

interface SettingsRowProps {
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

interface SettingFieldProps {
  label: string;
  /** Beside the label. */
  status?: ReactNode;
  description?: string;
  /** The control, which needs an accessible name of its own, and the notes under it. */
  children: ReactNode;
}

/** For controls that need the whole width: the label stands above them. */
export function SettingField({ label, status, description, children }: SettingFieldProps): ReactElement {
  return (
    <div className="flex flex-col gap-1">
      <div>
        <div className="flex flex-wrap items-center gap-x-2">
          <span className="font-medium">{label}</span>
          {status}
        </div>
        {description && <div className="text-xs text-muted-foreground">{description}</div>}
      </div>
      {children}
    </div>
  );
}

interface LabeledSwitchProps {
  label: string;
  on: boolean;
  disabled?: boolean;
  onToggle: () => void;
}

export function LabeledSwitch({ label, on, disabled, onToggle }: LabeledSwitchProps): ReactElement {
  return (
    <div className="flex items-center gap-2 text-sm text-muted-foreground">
      {label}
      <Switch label={label} checked={on} disabled={disabled} onCheckedChange={onToggle} />
    </div>
  );
}

interface DebouncedSettingInputProps
  extends Omit<InputProps, 'value' | 'onChange'>,
    Pick<DraftOptions, 'accepts'> {
  value: string;
  /** With each pause in the typing, and when the user leaves the field. */
  onValueChange: (value: string) => unknown;
  /** With every key press. */
  onEdit?: () => void;
  /** Shown under a text that is not accepted. */
  rejection?: string;
}

export function DebouncedSettingInput({
  value,
  onValueChange,
  onEdit,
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
        onChange={(event) => {
          draft.edit(event.target.value);
          onEdit?.();
        }}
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
