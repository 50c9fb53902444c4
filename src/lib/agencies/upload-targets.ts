import { useCallback, useState } from 'react';
import type { UntrackedAgency } from '../../../common/agencies/agencies';

/** Where a file can be delivered to without a verdict coming back: an agency, or "ftp:" and a destination's id. */
export type UploadTargetKey = UntrackedAgency | FtpTargetKey;
export type FtpTargetKey = `ftp:${string}`;

export const ftpTargetKey = (destinationId: string): FtpTargetKey => `ftp:${destinationId}`;
const isFtpTargetKey = (key: string): key is FtpTargetKey => key.startsWith('ftp:');
const ftpDestinationIdFromKey = (key: FtpTargetKey): string => key.slice('ftp:'.length);

/** Whether files are to be marked as uploaded, or the marks taken away. */
export type UploadMarkAction = 'mark' | 'clear';

const FTP_MENU_ACTION = /^ftpdest:(mark|clear):([a-z0-9]{10})$/;

function ftpDestMenuActionId(action: UploadMarkAction, destinationId: string): string {
  return `ftpdest:${action}:${destinationId}`;
}

export function parseFtpDestMenuActionId(text: string): { op: UploadMarkAction; key: FtpTargetKey } | null {
  const [, op, id] = FTP_MENU_ACTION.exec(text) ?? [];
  return op && id ? { op: op as UploadMarkAction, key: ftpTargetKey(id) } : null;
}

export interface UploadMarkRequest {
  agency: UploadTargetKey;
  action: UploadMarkAction;
  /** What the confirming dialog calls the target. */
  name?: string;
}

/** The id under which the file menus know the request. */
export function uploadMarkActionId({ agency, action }: UploadMarkRequest): string {
  return isFtpTargetKey(agency)
    ? ftpDestMenuActionId(action, ftpDestinationIdFromKey(agency))
    : `untracked-${agency}-${action}`;
}

/** Keeps the request between the menu and its confirming dialog. */
export function useUploadMarkRequest() {
  const [pending, setPending] = useState<UploadMarkRequest | null>(null);
  const request = useCallback((action: UploadMarkAction, agency: UploadTargetKey, name?: string) => {
    setPending({ agency, action, ...(name !== undefined && { name }) });
  }, []);
  const cancel = useCallback(() => setPending(null), []);
  return {
    pending,
    requestMark: (agency: UploadTargetKey, name?: string) => request('mark', agency, name),
    requestClear: (agency: UploadTargetKey, name?: string) => request('clear', agency, name),
    /** Hands over the request to be carried out. */
    confirm: (): UploadMarkRequest | null => {
      cancel();
      return pending;
    },
    cancel,
  };
}
