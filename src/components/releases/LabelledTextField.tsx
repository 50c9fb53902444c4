import type { ReactElement } from 'react';
import { Field, Input, type InputProps } from '../ui/field';

interface LabelProps {
  label: string;
  required?: boolean;
  /** Stands dim behind the label. */
  addition?: string;
}

export function FieldLabel({ label, required, addition }: LabelProps): ReactElement {
  return (
    <>
      {label}
      {required && <span className="text-destructive"> *</span>}
      {addition && <span className="text-xs font-normal"> — {addition}</span>}
    </>
  );
}

interface LabelledTextFieldProps extends LabelProps, Omit<InputProps, 'onChange'> {
  value: string;
  onChange: (value: string) => void;
}

export function LabelledTextField({
  label,
  required,
  addition,
  onChange,
  className,
  ...input
}: LabelledTextFieldProps): ReactElement {
  return (
    <Field className={className} label={<FieldLabel label={label} required={required} addition={addition} />}>
      <Input
        aria-label={label}
        aria-required={required}
        onChange={(event) => onChange(event.target.value)}
        {...input}
      />
    </Field>
  );
}
