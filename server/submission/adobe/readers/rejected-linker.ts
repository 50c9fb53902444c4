/* The rejected list gives an id and the name of the upload. Where that name is one submitted file's, the id is its. */
import { debugLog } from '../../../lib/logger/debug-log';
import { adobeStoreRead, setFileIds } from '../../../services/status-controller';
import { exactName } from '../portal/names';
import type { FileIdMapping } from '../portal/page-context';

type RejectedMapping = FileIdMapping;

/** What was found in the portfolio since the start. The page asks for each list by itself, for that one first. */
const namesOnSale = new Set<string>();

/** A photo that was rejected at first and then accepted is in both lists, under one name. */
export function keepFromLinking(onSale: readonly Pick<FileIdMapping, 'originalName'>[]): void {
  for (const { originalName } of onSale) namesOnSale.add(exactName(originalName));
}

export function linkRejectedMappings(mappings: readonly RejectedMapping[]): void {
  createRejectedLinker()(mappings);
}

/** For one read of the list: the submitted files are looked up once, at the first page that has names. */
export function createRejectedLinker(): (mappings: readonly RejectedMapping[]) => void {
  let index: Map<string, string[]> | undefined;
  return (mappings) => {
    const links = new Map<string, string>();
    for (const { fileId, originalName } of mappings) {
      if (!originalName || links.has(fileId) || adobeStoreRead.findByFileId(fileId)) continue;
      index ??= pathsByBasename();
      const name = exactName(originalName);
      const [path, ...namesakes] = namesOnSale.has(name) ? [] : (index.get(name) ?? []);
      // A file that has an id was sent again since, or only shares its name with the rejected one.
      if (path && namesakes.length === 0 && !hasId(path) && ![...links.values()].includes(path))
        links.set(fileId, path);
    }
    if (links.size === 0) return;
    setFileIds(
      'adobe',
      [...links].map(([fileId, filePath]) => ({ filePath, fileId })),
    );
    debugLog('AdobeStock', `rejected: linked ${links.size} files by original name`);
  };
}

function hasId(path: string): boolean {
  return Boolean(adobeStoreRead.getStatusForFiles([path]).get(path)?.fileId);
}

function pathsByBasename(): Map<string, string[]> {
  const index = new Map<string, string[]>();
  for (const path of adobeStoreRead.findPathsByOriginalName('', true)) {
    const name = exactName(path.slice(path.lastIndexOf(path.includes('/') ? '/' : '\\') + 1));
    index.set(name, [...(index.get(name) ?? []), path]);
  }
  return index;
}
