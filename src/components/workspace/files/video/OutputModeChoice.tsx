import type { ReactElement } from 'react';
import { Segmented } from '../../../ui/choices';

export type OutputMode = 'copy' | 'override';

interface OutputModeChoiceProps {
  mode: OutputMode;
  onChange: (mode: OutputMode) => void;
  copyLabel: string;
  overrideLabel: string;
  disabled?: boolean;
}

/** Whether a tool writes beside the original or over it. */
export function OutputModeChoice({
  mode,
  onChange,
  copyLabel,
  overrideLabel,
  disabled,
}: OutputModeChoiceProps): ReactElement {
  return (
    <Segmented
      value={mode}
      onValueChange={onChange}
      options={[
        { value: 'copy', label: copyLabel },
        { value: 'override', label: overrideLabel },
      ]}
      label={`${copyLabel} / ${overrideLabel}`}
      className="self-start"
      disabled={disabled}
    />
  );
}
