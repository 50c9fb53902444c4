import { t } from 'i18next';
import { Component, type ReactNode } from 'react';

/** A failure while the tab is drawn takes only the tab. */
export class AiPanelErrorBoundary extends Component<{ children: ReactNode }, { error?: Error }> {
  override state: { error?: Error } = {};

  static getDerivedStateFromError(error: unknown) {
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <div role="alert" className="h-full overflow-auto p-3 select-text">
        <p className="font-bold text-destructive">{t('ai:panel.crashed')}</p>
        <pre className="mt-2 whitespace-pre-wrap">{error.message}</pre>
        <pre className="mt-2 text-2xs whitespace-pre-wrap text-muted-foreground">{error.stack}</pre>
      </div>
    );
  }
}
