import { type FormEvent, type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { onServerEventsResumed } from '../../lib/client/event-bus';
import { endSignIn, type SignInOutcome, sendPassword, signIn } from '../../lib/client/sign-in';
import { useField } from '../../lib/view/store';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Field, Input } from '../ui/field';

/** Asks another device for the password where the page stands: leaving it would lose what is not saved yet. */
export function SignInDialog(): ReactElement | null {
  return useField(signIn, 'isAsked') ? <PasswordQuestion /> : null;
}

function PasswordQuestion(): ReactElement {
  const { t } = useTranslation('common');
  const [password, setPassword] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<SignInOutcome>();
  // Another tab has signed in for all of this browser.
  useEffect(() => onServerEventsResumed(endSignIn), []);

  const send = async (event: FormEvent) => {
    event.preventDefault();
    setBusy(true);
    const outcome = await sendPassword(password);
    setOutcome(outcome);
    // What is typed next would stand behind it, unseen. After any other refusal it may be the right one.
    if (outcome === 'wrongPassword') setPassword('');
    setBusy(false);
  };
  const hasFailed = outcome !== undefined && outcome !== 'signedIn';
  return (
    <Dialog
      open
      dismissible={false}
      closeButton={false}
      title={t('signIn.title')}
      description={t('signIn.reason')}
      onClose={() => {}}
    >
      <form className="contents" onSubmit={send}>
        <DialogBody>
          <Field label={t('signIn.password')} error={hasFailed && t(`signIn.${outcome}`)}>
            <Input
              type="password"
              autoComplete="current-password"
              required
              invalid={outcome === 'wrongPassword'}
              value={password}
              onChange={({ target }) => setPassword(target.value)}
            />
          </Field>
        </DialogBody>
        <DialogFooter>
          <Button type="submit" variant="primary" busy={isBusy}>
            {t('signIn.continue')}
          </Button>
        </DialogFooter>
      </form>
    </Dialog>
  );
}
