import { type ReactElement, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi, isMac } from '../../lib/shell/desktop';

/** Minimise, maximise and close, where the page draws the title bar itself. macOS draws its own buttons. */
export function WindowControls(): ReactElement | null {
  const controls = desktopApi().windowControls;
  const { t } = useTranslation('common');
  const maximized = useWindowState('isMaximized', 'onMaximizeChange');
  if (!controls || isMac()) return null;
  return (
    <div className="app-no-drag flex self-stretch">
      <WindowButton label={t('window.minimize')} onClick={() => controls.minimize()}>
        <path d="M0 5h10" />
      </WindowButton>
      <WindowButton
        label={t(maximized ? 'window.restore' : 'window.maximize')}
        onClick={() => controls.maximizeToggle()}
      >
        {maximized ? (
          <>
            <path d="M2.5 .5h7v7h-7z" />
            <path d="M.5 2.5h7v7h-7z" fill="var(--toolbar-bg)" />
          </>
        ) : (
          <path d="M.5 .5h9v9h-9z" />
        )}
      </WindowButton>
      <WindowButton
        label={t('button.close')}
        onClick={() => controls.close()}
        className="hover:bg-danger-solid hover:text-white"
      >
        <path d="M0 0l10 10M10 0L0 10" />
      </WindowButton>
    </div>
  );
}

export const useIsFullScreen = (): boolean => useWindowState('isFullScreen', 'onFullScreenChange');

/** Asks the shell once and then follows its reports; false where there is no shell to ask. */
function useWindowState(
  question: 'isMaximized' | 'isFullScreen',
  report: 'onMaximizeChange' | 'onFullScreenChange',
): boolean {
  const [on, setOn] = useState(false);
  useEffect(() => {
    const controls = desktopApi().windowControls;
    if (!controls?.[question] || !controls[report]) return;
    let unanswered = true;
    const leave = controls[report]((now) => {
      unanswered = false;
      setOn(now);
    });
    controls[question]().then(
      (now) => unanswered && setOn(now),
      () => {},
    );
    return () => {
      unanswered = false;
      leave();
    };
  }, [question, report]);
  return on;
}

interface WindowButtonProps {
  label: string;
  onClick: () => void;
  className?: string;
  /** Drawn on a grid of 10 by 10. */
  children: ReactNode;
}

function WindowButton({ label, onClick, className = 'hover:bg-hover', children }: WindowButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      onClick={onClick}
      className={`flex h-10 w-11 items-center justify-center ${className}`}
    >
      <svg width="10" height="10" viewBox="0 0 10 10" fill="none" stroke="currentColor" aria-hidden>
        {children}
      </svg>
    </button>
  );
}
