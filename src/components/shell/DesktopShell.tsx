import type { ReactElement } from 'react';
import { WorkspaceScreen } from '../workspace/screen/WorkspaceScreen';
import { useCloseRequests } from './close-requests';
import { useConnectionNotice } from './connection-notice';

/** The root of the desktop layout. */
export function DesktopShell(): ReactElement {
  useCloseRequests();
  useConnectionNotice();
  return <WorkspaceScreen />;
}
