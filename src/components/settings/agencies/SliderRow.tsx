import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { useDraft } from '../../common/draft';
import { SettingsRow } from '../../common/setting-controls';
import { Slider } from '../../ui/choices';

export interface SliderRowProps {
  /** The key of its title; that of its description ends in ".desc". */
  text: string;
  value: number;
  /** Once the slider is let go: a change may make the screen count its files again. */
  onValueChange: (value: string) => unknown;
  min: number;
  max: number;
  step?: number;
  unit?: string;
  disabled?: boolean;
}

export function SliderRow({
  text,
  value,
  onValueChange,
  unit = '',
  ...slider
}: SliderRowProps): ReactElement {
  const { t } = useTranslation('settings');
  const draft = useDraft(String(value), onValueChange, { pace: 'leave' });
  return (
    <SettingsRow title={t(text)} description={t(`${text}.desc`)}>
      <Slider
        {...slider}
        label={t(text)}
        className="w-48"
        value={Number(draft.text)}
        onValueChange={(next) => draft.edit(String(next))}
        onValueCommit={() => void draft.commit()}
      />
      <span className="w-11 text-end tabular-nums">{draft.text + unit}</span>
    </SettingsRow>
  );
}
