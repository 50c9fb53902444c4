import type { ComponentProps, ReactElement } from 'react';
import { cn } from '../../ui/cn';
import { Textarea } from '../../ui/field';
import { type TypedTextListener, useTypedText } from './typed-text';
import './fields.css';

interface AutoGrowTextAreaProps extends Omit<ComponentProps<'textarea'>, 'value' | 'onChange'> {
  value: string;
  onValueChange: TypedTextListener;
  /** When the typing is over. */
  onLeave?: () => void;
  /** In px. */
  minHeight?: number;
  /** Shows that something is missing while there is no text. */
  isRequired?: boolean;
}

/** As high as its text: it never scrolls. */
export function AutoGrowTextArea({
  value,
  onValueChange,
  onLeave,
  minHeight = 56,
  isRequired = true,
  className,
  ...rest
}: AutoGrowTextAreaProps): ReactElement {
  const typing = useTypedText(value, onValueChange, onLeave);
  return (
    <div className="grow-text" style={{ minHeight }} data-text={typing.value}>
      <Textarea
        rows={1}
        spellCheck
        className={cn(isRequired && typing.value.trim() === '' && 'field-missing', className)}
        {...rest}
        {...typing}
      />
    </div>
  );
}
