import type { ReleaseRenderRequest } from './releases/generation';
import type { DdnsClaimResult, DdnsReleaseResult } from './remote-access';

/**
 * What the desktop shell offers the page through `window.desktopAPI`. A remote browser has none of it, and a
 * shell may lack a member: the page shows a feature only when the member that it needs is there.
 */
export interface DesktopApi {
  isDesktopApp: true;
  platform: string;
  arch: string;
  pickFolder(): Promise<string | null>;
  showItemInFolder(path: string): void;
  /** Empty on success, else what went wrong. */
  openPath(path: string): Promise<string>;
  debugLogPreview(days: number): Promise<DebugLogPreview | { error: string }>;
  debugLogSave(days: number): Promise<{ path: string } | { canceled: true } | { error: string }>;
  /** The paths written: one for a PDF, one a page for pictures. */
  renderRelease(request: ReleaseRenderRequest): Promise<string[]>;
  clipboardHasImage(): Promise<boolean>;
  /** A PNG data URL, or an empty text. */
  readClipboardImage(): Promise<string>;
  /** Answers once the agency's panel is on the screen, which may take as long as a sign-in. */
  openAdobeSftpPanel(): Promise<{ ok: true }>;
  onOpenSettings(callback: (section?: string) => void): Unsubscribe;
  onCheckForUpdate(callback: () => void): Unsubscribe;
  fetchUpdateJson(): Promise<UpdateJson | null>;
  onOpenAbout(callback: () => void): Unsubscribe;
  quit(): void;
  onCloseRequested(callback: () => void): Unsubscribe;
  sendCloseDecision(decision: CloseDecision): void;
  restart(): void;
  windowControls: WindowControlsApi;
}

/** `window.cvoSecure`: what needs the account's token, which never leaves the shell. */
export interface SecureApi {
  ddnsClaim(subdomain: string, adopt: boolean): Promise<DdnsClaimResult>;
  ddnsRelease(subdomain: string): Promise<DdnsReleaseResult>;
}

/** Present only where the page draws the window's own title bar. */
export interface WindowControlsApi {
  minimize(): void;
  maximizeToggle(): void;
  close(): void;
  isMaximized(): Promise<boolean>;
  onMaximizeChange(callback: (maximized: boolean) => void): Unsubscribe;
  isFullScreen(): Promise<boolean>;
  onFullScreenChange(callback: (fullScreen: boolean) => void): Unsubscribe;
}

export type Unsubscribe = () => void;

/** "defer" keeps the window open until a later "quit" or "cancel". */
export type CloseDecision = 'quit' | 'cancel' | 'defer';

export interface UpdateJson {
  schemaVersion: 1;
  version: string;
  highlights: string[];
  fullChangelog?: string;
}

export interface DebugLogPreview {
  /** Local dates, YYYY-MM-DD. */
  from: string;
  to: string;
  entries: DebugLogPreviewEntry[];
  /** There are more entries than these newest ones. */
  truncated: boolean;
  approxZipBytes: number;
}

export interface DebugLogPreviewEntry {
  time: string;
  level: string;
  area: string;
  message: string;
  /** JSON, or an empty text. */
  context: string;
}
