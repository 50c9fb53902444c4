/* A renamed model takes its folder along. The server repoints what is stored; the editors, what they hold. */
import { type FolderMove, repointDocuments } from '../../../common/releases/documents';

const listeners = new Set<(move: FolderMove) => void>();

export function onFolderMove(listener: (move: FolderMove) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceFolderMove(move: FolderMove): void {
  for (const listener of listeners) listener(move);
}

/** The very same fields when none of their documents has moved. */
export function afterFolderMove<Fields extends { gettyReleaseDocs?: string[] }>(
  fields: Fields,
  move: FolderMove,
): Fields {
  const chosen = fields.gettyReleaseDocs ?? [];
  const gettyReleaseDocs = repointDocuments(chosen, move);
  return gettyReleaseDocs.every((path, at) => path === chosen[at]) ? fields : { ...fields, gettyReleaseDocs };
}
