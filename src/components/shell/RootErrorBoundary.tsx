import { Component, type ErrorInfo, type ReactElement, type ReactNode } from 'react';
import { Button } from '../ui/button';

interface RootErrorBoundaryProps {
  onError: (error: Error, info: ErrorInfo) => void;
  children: ReactNode;
}

/** Without it a single failing component would leave an empty window and no word about why. */
export class RootErrorBoundary extends Component<RootErrorBoundaryProps, { caught?: { error: unknown } }> {
  override state: { caught?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown): { caught: { error: unknown } } {
    return { caught: { error } };
  }

  override componentDidCatch(error: Error, info: ErrorInfo): void {
    this.props.onError(error, info);
  }

  override render(): ReactNode {
    const { caught } = this.state;
    return caught ? <ErrorFallback error={caught.error} /> : this.props.children;
  }
}

/** In plain English, since the translations may be what failed. */
function ErrorFallback({ error }: { error: unknown }): ReactElement {
  return (
    <div role="alert" className="flex h-full flex-col items-center justify-center gap-3 p-8 text-center">
      <h1 className="text-xl font-medium">Something went wrong</h1>
      <p className="max-w-160 select-text whitespace-pre-wrap text-muted-foreground">
        {(error instanceof Error && error.message) || 'Unknown error'}
      </p>
      <Button variant="primary" onClick={() => window.location.reload()}>
        Reload
      </Button>
    </div>
  );
}
