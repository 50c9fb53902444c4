import type { ReactElement, Ref } from 'react';
import { useTranslation } from 'react-i18next';
import { useDraft } from '../../common/draft';
import { SecretInput } from '../../common/SecretInput';

interface RemotePasswordInputProps {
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
  const save = async (password: string) => {
    if (password !== '' || !isRequired) await onChange(password);
  };
  const { text, edit, commit } = useDraft(stored, save, { pace: 'leave' });

  return (
    <SecretInput
      ref={ref}
      aria-label={t('server.password')}
      placeholder={t('server.password.placeholder')}
      className="w-56"
      revealKey="remotePassword"
      value={text}
      onValueChange={edit}
      onBlur={() => void commit()}
      onKeyDown={(event) => event.key === 'Enter' && void commit()}
    />
  );
}
