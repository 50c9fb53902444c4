import type { ReactElement } from 'react';
import { WorkspaceScreen } from '../workspace/screen/WorkspaceScreen';
import { useCloseRequests } from './close-requests';

/** The root of the desktop layout. */
export function DesktopShell(): ReactElement {
  useCloseRequests();
  return <WorkspaceScreen />;
}
