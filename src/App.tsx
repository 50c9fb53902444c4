import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { type ErrorInfo, type ReactElement, useEffect } from 'react';
import { atFirstUse } from './components/common/at-first-use';
import { DesktopShell } from './components/desktop/DesktopShell';
import { useApplyTheme } from './components/settings/appearance/apply-theme';
import { AppToaster } from './components/shell/AppToaster';
import { AboutHost } from './components/shell/about/AboutHost';
import { DeveloperModeProvider } from './components/shell/developer-mode';
import { LanguageProvider } from './components/shell/LanguageProvider';
import { useIsMobileLayout } from './components/shell/mobile-layout';
import { RootErrorBoundary } from './components/shell/RootErrorBoundary';
import { SignInDialog } from './components/shell/SignInDialog';
import { UpdateNotifier } from './components/shell/update/UpdateNotifier';
import { getClientLogger, useDebugLogSettingsBridge } from './lib/client/client-log';
import { getWindowErrorDetails, installGlobalErrorLogging } from './lib/client/error-logging';
import { useSettings } from './lib/settings/settings';

const MobileRoot = atFirstUse(async () => (await import('./components/phone/MobileRoot')).MobileRoot);

export function App({ queryClient }: { queryClient: QueryClient }): ReactElement {
  const mobile = useIsMobileLayout();
  useEffect(installGlobalErrorLogging, []);
  return (
    <QueryClientProvider client={queryClient}>
      <RootErrorBoundary onError={logRenderError}>
        <LanguageProvider>
          <DeveloperModeProvider>
            <UpdateNotifier />
            <AboutHost />
            <DebugLogSettingsBridge />
            <ThemeSettingsBridge />
            {mobile ? <MobileRoot /> : <DesktopShell />}
            <SignInDialog />
            <AppToaster />
          </DeveloperModeProvider>
        </LanguageProvider>
      </RootErrorBoundary>
    </QueryClientProvider>
  );
}

function DebugLogSettingsBridge(): null {
  useDebugLogSettingsBridge();
  return null;
}

function ThemeSettingsBridge(): null {
  const { settings } = useSettings();
  useApplyTheme(settings.theme, settings.themeCustomColor, settings.themeCustomStyle);
  return null;
}

/** What was thrown need not be an error: failing here would take the words about it from the window. */
function logRenderError(thrown: unknown, { componentStack }: ErrorInfo): void {
  const { message, stack } = getWindowErrorDetails(thrown);
  getClientLogger('ui').error(message, { op: 'render-error', stack, componentStack });
}
