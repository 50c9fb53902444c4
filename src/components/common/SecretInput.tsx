import { Eye, EyeOff } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError } from '../../lib/client/api';
import { revealSetting } from '../../lib/settings/credentials';
import { isOnlyMask, SECRET_MASK, stripSecretMask } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { IconButton } from '../ui/button';
import { cn } from '../ui/cn';
import { Input, type InputProps } from '../ui/field';

interface SecretInputProps extends Omit<InputProps, 'value' | 'onChange' | 'type'> {
  /** `SECRET_MASK` stands for a stored secret that the user has not replaced. */
  value: string;
  /** Gets what was typed, without the bullets of the mask. A mask that was only shortened is no change. */
  onValueChange: (value: string) => void;
  /** The setting that holds the stored secret. The server is asked for it only when the user wants to see it. */
  revealKey?: string;
  /** The name of the eye button, where "Show password" and "Hide password" do not fit. */
  toggleLabel?: string;
}

/** The field for a password or a key, with the eye that shows it. `className` sizes the two together. */
export function SecretInput({
  value,
  onValueChange,
  revealKey,
  toggleLabel,
  className,
  onBlur,
  onKeyDown,
  ...rest
}: SecretInputProps): ReactElement {
  const { t } = useTranslation('settings');
  const [isRevealed, setRevealed] = useState(false);
  /** What the mask stands for, once the server has told. */
  const [secret, setSecret] = useState<string>();
  /** What Backspace has left of the mask. */
  const [bullets, setBullets] = useState(SECRET_MASK);

  const isStored = value === SECRET_MASK;
  if (!isStored && secret !== undefined) setSecret(undefined);
  const readable = isRevealed ? secret : undefined;
  const showsMask = isStored && readable === undefined;

  const keyToAsk = isRevealed && showsMask ? revealKey : undefined;
  useEffect(() => {
    if (keyToAsk === undefined) return;
    const asking = new AbortController();
    revealSetting(keyToAsk, asking.signal).then(setSecret, (error) => {
      if (asking.signal.aborted) return;
      setRevealed(false);
      notify.error(describeServerError(error, t));
    });
    return () => asking.abort();
  }, [keyToAsk, t]);

  const change = (text: string) => {
    if (showsMask && isOnlyMask(text)) return setBullets(text);
    setBullets(SECRET_MASK);
    onValueChange(stripSecretMask(text));
  };

  return (
    <div className={cn('flex items-center gap-1', className)}>
      <Input
        autoComplete="new-password"
        // Tab selects the whole text, and a single Backspace would then erase the secret.
        onFocus={({ target }) => showsMask && target.setSelectionRange(bullets.length, bullets.length)}
        {...rest}
        type={isRevealed ? 'text' : 'password'}
        className="min-w-0 flex-1"
        value={isStored ? (readable ?? bullets) : value}
        onChange={({ target }) => change(target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter') setBullets(SECRET_MASK);
          onKeyDown?.(event);
        }}
        onBlur={(event) => {
          setBullets(SECRET_MASK);
          onBlur?.(event);
        }}
      />
      <IconButton
        label={toggleLabel ?? t(isRevealed ? 'server.password.hide' : 'server.password.show')}
        disabled={rest.disabled}
        onClick={() => setRevealed(!isRevealed)}
      >
        {isRevealed ? <EyeOff /> : <Eye />}
      </IconButton>
    </div>
  );
}
