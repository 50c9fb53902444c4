import { type ReactElement, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../../../lib/view/use-latest';
import { Input, type InputProps } from '../../../ui/field';

interface TypedFieldProps extends Omit<InputProps, 'value' | 'onChange' | 'invalid'> {
  value: string;
  /** Gets what was typed, once, when the field is left or goes away. */
  onCommit: (text: string) => void;
  /** Such a text stays in the field, marked, until it is mended. */
  isInvalid?: (text: string) => boolean;
}

/** A field whose text is worth nothing half typed. Enter leaves it. */
export function TypedField({ value, onCommit, isInvalid, ...rest }: TypedFieldProps): ReactElement {
  const [typed, setTyped] = useState<string>();
  // Half a date reads like an emptied field, and would clear what is stored.
  const isHalf = useRef(false);

  const commit = () => {
    if (typed === undefined || isInvalid?.(typed)) return;
    setTyped(undefined);
    if (!isHalf.current) onCommit(typed);
  };
  const latestCommit = useLatest(commit);
  // A key or a mouse button may open another folder while the field still has the focus.
  useEffect(() => () => latestCommit.current(), []);

  const text = typed ?? value;
  return (
    <Input
      {...rest}
      value={text}
      invalid={isInvalid?.(text)}
      onChange={({ target }) => {
        isHalf.current = target.validity.badInput;
        setTyped(target.value);
      }}
      onBlur={commit}
      onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
    />
  );
}
