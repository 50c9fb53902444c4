import { Eye, EyeOff } from 'lucide-react';
import { type ReactElement, type Ref, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { describeServerError, fetchJson } from '../../../lib/client/api';
import { SECRET_MASK, stripSecretMask } from '../../../lib/settings/settings';
import { notify } from '../../../lib/shell/toast';
import { IconButton } from '../../ui/button';
import { Input } from '../../ui/field';
import { useDraft } from '../draft';

export interface RemotePasswordInputProps {
  ref?: Ref<HTMLInputElement>;
  /** The mask when a password is stored, else nothing. */
  stored: string;
  /** Emptying it would let everybody in. */
  isRequired: boolean;
  onChange: (password: string) => Promise<void>;
}

/**
 * Written only when the user leaves the field: half a password would lock out the devices that are logged in, and
 * the one that types it first of all.
 */
export function RemotePasswordInput({
  ref,
  stored,
  isRequired,
  onChange,
}: RemotePasswordInputProps): ReactElement {
  const { t } = useTranslation('settings');
  /** Null while the password is hidden. */
  const [revealed, setRevealed] = useState<string | null>(null);

  const save = async (password: string) => {
    if (password === '' && isRequired) return;
    if (revealed !== null) setRevealed(password);
    await onChange(password);
  };
  const { text, edit, commit } = useDraft(revealed ?? stored, save, { pace: 'leave' });

  const toggle = async () => {
    await commit();
    if (revealed !== null) return setRevealed(null);
    try {
      const { value } = await fetchJson<{ value: string }>('/api/settings/remotePassword/reveal');
      setRevealed(value);
    } catch (error) {
      notify.error(describeServerError(error, t));
    }
  };

  return (
    <>
      <Input
        ref={ref}
        aria-label={t('server.password')}
        type={revealed === null ? 'password' : 'text'}
        autoComplete="new-password"
        placeholder={t('server.password.placeholder')}
        className="w-48"
        value={text}
        // Nobody can edit what the dots stand for, only type it anew.
        onFocus={(event) => text === SECRET_MASK && event.target.select()}
        onChange={({ target }) => edit(text === SECRET_MASK ? stripSecretMask(target.value) : target.value)}
        onBlur={() => void commit()}
        onKeyDown={(event) => event.key === 'Enter' && void commit()}
      />
      <IconButton
        label={t(revealed === null ? 'server.password.show' : 'server.password.hide')}
        onClick={toggle}
      >
        {revealed === null ? <Eye /> : <EyeOff />}
      </IconButton>
    </>
  );
}
