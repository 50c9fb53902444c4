import { Check, Plug, X } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, type AgencyId } from '../../../../common/agencies/agencies';
import { type LoginResult, logInByBrowser, testLogin } from '../../../lib/agencies/logins';
import { useIsStepRunning } from '../../../lib/client/jobs-store';
import { Button } from '../../ui/button';

/* Each is a button and, after a failure, a line that takes the whole width of their wrapping row. */

interface Attempt {
  isRunning: boolean;
  result?: LoginResult;
  start: () => Promise<void>;
}

/** An edit takes the result away: it spoke of another login. */
function useAttempt(run: () => Promise<LoginResult>, isUnsaved = false): Attempt {
  const [state, setState] = useState<Omit<Attempt, 'start'>>({ isRunning: false });
  if (isUnsaved && state.result) setState({ isRunning: false });
  return {
    ...state,
    async start() {
      setState({ isRunning: true });
      setState({ isRunning: false, result: await run() });
    },
  };
}

interface AttemptButtonProps {
  attempt: Attempt;
  disabled?: boolean;
  /** The server tests the login that it has, so an edit has to be saved first. */
  isUnsaved?: boolean;
  hasIcon?: boolean;
  children: string;
}

function AttemptButton({
  attempt,
  disabled,
  isUnsaved,
  hasIcon = true,
  children,
}: AttemptButtonProps): ReactElement {
  const { t } = useTranslation('settings');
  const { isRunning, result, start } = attempt;
  const message = result?.ok === false ? result.message : undefined;
  return (
    <>
      <span title={isUnsaved ? t('ftp.form.save') : message}>
        <Button
          busy={isRunning}
          disabled={isUnsaved || disabled}
          // While it runs, its text may ask the user to do something.
          className={isRunning ? 'disabled:opacity-100' : undefined}
          onClick={() => void start()}
        >
          {hasIcon && !isRunning && <ResultIcon result={result} />}
          {children}
        </Button>
      </span>
      <FailureLine text={message} />
    </>
  );
}

function ResultIcon({ result }: { result?: LoginResult }): ReactElement {
  const { t } = useTranslation('settings');
  if (!result) return <Plug aria-hidden />;
  if (!result.ok) return <X aria-hidden className="text-destructive" />;
  return <Check role="img" aria-label={t('credentials.testPassed')} className="text-success" />;
}

export function FailureLine({ text }: { text?: string }): ReactElement | null {
  if (!text) return null;
  return (
    <p role="alert" className="order-last basis-full text-sm text-destructive select-text">
      {text}
    </p>
  );
}

interface TestButtonProps {
  agency: AgencyId;
  scope?: 'portal';
  isUnsaved: boolean;
  disabled?: boolean;
  /** Given where saving the login again accepts a new key of the agency's server. */
  saveAgain?: () => Promise<unknown>;
  children: string;
}

export function TestButton(props: TestButtonProps): ReactElement {
  const { agency, scope, isUnsaved, disabled, saveAgain, children } = props;
  const { t } = useTranslation('settings');
  const attempt = useAttempt(() => testLogin(agency, t, scope), isUnsaved);
  // These open the portal itself, where the user may have to sign in.
  const asksUser = scope === 'portal' || agency === 'getty';
  const isProfileBusy = useIsStepRunning(agency);
  const pendingKey = isProfileBusy ? 'credentials.waitingForLock' : 'credentials.sessionPending';
  const pendingText = asksUser && t(pendingKey, { agency: AGENCIES[agency].name });
  const hasNewKey = attempt.result?.ok === false && attempt.result.code === 'hostKeyChanged';
  return (
    <>
      <AttemptButton attempt={attempt} isUnsaved={isUnsaved} disabled={disabled}>
        {(attempt.isRunning && pendingText) || children}
      </AttemptButton>
      {hasNewKey && saveAgain && (
        <Button variant="primary" onClick={() => void saveAgain().then(attempt.start)}>
          {t('ftp.form.save')}
        </Button>
      )}
    </>
  );
}

/** The server tells no progress. After this time its file server has usually answered. */
const FTPS_STAGE_MS = 3000;

export function ShutterstockTestButton({ isUnsaved }: { isUnsaved: boolean }): ReactElement {
  const { t } = useTranslation('settings');
  const attempt = useAttempt(() => testLogin('shutterstock', t), isUnsaved);
  const { isRunning, result } = attempt;
  const isProfileBusy = useIsStepRunning('shutterstock');
  const [stage, setStage] = useState<'testingFtps' | 'testingPortal'>('testingFtps');
  useEffect(() => {
    if (!isRunning) return setStage('testingFtps');
    const timer = setTimeout(() => setStage('testingPortal'), FTPS_STAGE_MS);
    return () => clearTimeout(timer);
  }, [isRunning]);

  const textKey = () => {
    if (isRunning) return isProfileBusy ? 'waitingForLock' : `shutter.${stage}`;
    if (!result) return 'testLoginSession';
    if (result.ok) return 'shutter.sessionReady';
    return result.isWrongLogin ? 'shutter.wrongCredentials' : 'shutter.loginFailed';
  };
  return (
    <AttemptButton attempt={attempt} isUnsaved={isUnsaved}>
      {t(`credentials.${textKey()}`, { agency: AGENCIES.shutterstock.name })}
    </AttemptButton>
  );
}

export function AgencyLoginButton({ agency }: { agency: 'pond5' | 'depositphotos' }): ReactElement {
  const { t } = useTranslation('settings');
  const attempt = useAttempt(() => logInByBrowser(agency, t));
  const { isRunning, result } = attempt;
  const textKey = () => {
    if (isRunning) return 'loginPending';
    if (!result) return 'loginButton';
    if (!result.ok) return 'loginFailed';
    return result.wasSaved ? 'loginSuccessSaved' : 'loginSuccess';
  };
  return (
    <AttemptButton attempt={attempt} hasIcon={false}>
      {t(`credentials.${agency}.${textKey()}`)}
    </AttemptButton>
  );
}
