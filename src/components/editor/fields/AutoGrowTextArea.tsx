import {
  type ComponentProps,
  type FormEvent,
  type ReactElement,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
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
  const { box, fieldKey, onInput } = useUndo(typing.value);
  return (
    <div ref={box} className="grow-text" style={{ minHeight }} data-text={typing.value}>
      <Textarea
        key={fieldKey}
        rows={1}
        spellCheck
        className={cn(isRequired && typing.value.trim() === '' && 'field-missing', className)}
        {...rest}
        {...typing}
        onInput={onInput}
      />
    </div>
  );
}

/**
 * "Undo" goes by places in the text. In a text that was not typed there it would double or remove anything, so such a text
 * gets a new field, which knows of no earlier typing. Whoever is in the field stays in it, and it is replaced later.
 */
function useUndo(text: string) {
  const box = useRef<HTMLDivElement>(null);
  const isForeign = useRef(false);
  const lastText = useRef(text);
  const [fieldKey, setFieldKey] = useState(0);
  useLayoutEffect(() => {
    if (text !== lastText.current) isForeign.current = true;
    lastText.current = text;
    if (!isForeign.current || box.current?.contains(document.activeElement)) return;
    isForeign.current = false;
    setFieldKey((key) => key + 1);
  });
  const onInput = ({ currentTarget }: FormEvent<HTMLTextAreaElement>) => {
    lastText.current = currentTarget.value;
  };
  return { box, fieldKey, onInput };
}
