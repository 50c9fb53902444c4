import { useCallback, useState } from 'react';
import {
  AGENCIES,
  isUntrackedAgency,
  UNTRACKED_AGENCIES,
  type UntrackedAgency,
} from '../../../common/agencies/agencies';
import type { UploadMarkAction } from '../../../common/agencies/deliveries/untracked';
import type { EnrichedFile } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { parentFolderOf } from '../files/paths';

/** Where a file can be delivered to without a verdict coming back: an agency, or "ftp:" and a destination's id. */
export type UploadTargetKey = UntrackedAgency | FtpTargetKey;
export type FtpTargetKey = `ftp:${string}`;

export const ftpTargetKey = (destinationId: string): FtpTargetKey => `ftp:${destinationId}`;
export const isFtpTargetKey = (key: string): key is FtpTargetKey => key.startsWith('ftp:');
export const ftpDestinationIdFromKey = (key: FtpTargetKey): string => key.slice('ftp:'.length);

/** Where each agency lists what the user has uploaded. */
export const UNTRACKED_AGENCY_PAGES: Record<UntrackedAgency, string> = {
  pond5: `${AGENCIES.pond5.website}/index.php?page=my_uploads`,
  dreamstime: `${AGENCIES.dreamstime.website}/upload/history`,
  depositphotos: `${AGENCIES.depositphotos.website}/files/unfinished.html`,
};

type UploadMarks = Pick<EnrichedFile, 'untrackedUploads' | 'ftpUploads'>;

export function isUploadedTo(file: UploadMarks, key: UploadTargetKey): boolean {
  if (isFtpTargetKey(key)) return file.ftpUploads?.includes(ftpDestinationIdFromKey(key)) ?? false;
  return file.untrackedUploads?.includes(key) ?? false;
}

export function filesNotUploadedTo<File extends UploadMarks>(
  files: readonly File[],
  key: UploadTargetKey,
): File[] {
  return files.filter((file) => !isUploadedTo(file, key));
}

export function untrackedUploadsOf(file: UploadMarks): UntrackedAgency[] {
  return UNTRACKED_AGENCIES.filter((agency) => isUploadedTo(file, agency));
}

export function untrackedUploadTooltip(agencies: readonly UntrackedAgency[]): string {
  return agencies.map((agency) => `${AGENCIES[agency].name} Uploaded`).join('\n');
}

/** What an upload would send: of the selection, or else of the folder, what is not there yet. */
export function uploadTargetsFor<File extends UploadMarks>(
  selected: readonly File[],
  folderFiles: readonly File[],
  key: UploadTargetKey,
): File[] {
  return filesNotUploadedTo(selected.length > 0 ? selected : folderFiles, key);
}

export function uploadCountLabel(targets: number, selected: number): string {
  return selected > 0 ? `(${targets}/${selected})` : `(${targets})`;
}

interface PlacedFile {
  path: string;
  name?: string;
}

/** The one folder that all the files lie in, spelt as the first has it. */
export function commonParentFolder(files: readonly PlacedFile[]): string | null {
  const [first] = files;
  if (!first) return null;
  const folder = folderOf(first);
  if (folder === first.path) return null;
  const key = normalizePath(folder);
  const liesThere = (file: PlacedFile) => {
    const parent = folderOf(file);
    return parent === folder || normalizePath(parent) === key;
  };
  return files.every(liesThere) ? folder : null;
}

/** A backslash may stand in the name itself, where the server's system allows it. */
function folderOf({ path, name = '' }: PlacedFile): string {
  return parentFolderOf(path.slice(0, path.length - name.length) + name.replaceAll('\\', '-'));
}

export interface UploadMarkRequest {
  agency: UploadTargetKey;
  action: UploadMarkAction;
  /** What the confirming dialog calls the target. */
  name?: string;
}

/** The id under which the file menus know a request. */
export type UploadMarkActionId = `untracked-${UntrackedAgency}-${UploadMarkAction}` | `ftpdest:${string}`;

const FTP_MENU_ACTION = /^ftpdest:(mark|clear):([a-z0-9]{10})$/;

function ftpDestMenuActionId(action: UploadMarkAction, destinationId: string): UploadMarkActionId {
  return `ftpdest:${action}:${destinationId}`;
}

export function parseFtpDestMenuActionId(text: string): { op: UploadMarkAction; key: FtpTargetKey } | null {
  const [, op, id] = FTP_MENU_ACTION.exec(text) ?? [];
  return op && id ? { op: op as UploadMarkAction, key: ftpTargetKey(id) } : null;
}

export function uploadMarkActionId({ agency, action }: UploadMarkRequest): UploadMarkActionId {
  return isFtpTargetKey(agency)
    ? ftpDestMenuActionId(action, ftpDestinationIdFromKey(agency))
    : `untracked-${agency}-${action}`;
}

export function parseUploadMarkActionId(text: string): UploadMarkRequest | null {
  const ofDestination = parseFtpDestMenuActionId(text);
  if (ofDestination) return { agency: ofDestination.key, action: ofDestination.op };
  const [, agency, action] = /^untracked-(\w+)-(mark|clear)$/.exec(text) ?? [];
  return isUntrackedAgency(agency) ? { agency, action: action as UploadMarkAction } : null;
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
