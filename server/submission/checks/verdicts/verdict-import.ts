/* Verdicts from a file that the user brings: JSON by its name, or else lines of cells. No header is recognised. */
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ApprovalImportAnswer, ApprovalImportRequest } from '../../../../common/agencies/approvals';
import { isRecord } from '../../../../common/json';
import { markReportStale } from '../../../services/reports/daily-report';
import { setApproval, storeReadOf } from '../../../services/status-controller';
import type { NamedFileId, VerdictReaders } from '../../core/verdict-readers';

const ID_PATTERN = /^[\w-]+$/;

/** Throws for JSON that is none. */
export function importVerdicts(
  agency: TrackedAgency,
  { linkRejected }: Pick<VerdictReaders, 'linkRejected'>,
  { status, content, filename }: ApprovalImportRequest,
): ApprovalImportAnswer | { refusal: string } {
  const mappings = linkRejected && status === 'rejected' ? parseMappings(content, filename) : undefined;
  const ids = mappings?.map(({ fileId }) => fileId) ?? parseFileIds(content, filename);
  if (ids.length === 0) return { refusal: `No valid ${mappings ? 'ID,name mappings' : 'IDs'} found in file` };
  // Written again, a known verdict would count twice in the report and could lose its reason.
  const known = storeReadOf(agency).getAllIds(status);
  const imported = setApproval(
    agency,
    [...new Set(ids)].filter((id) => !known.has(id)),
    status,
  );
  if (mappings) linkRejected?.(mappings);
  // A file that gets its id only now, or whose verdict has turned, is not counted as a rebuild would.
  markReportStale();
  return { imported, total: ids.length };
}

export function parseFileIds(content: string, filename: string): string[] {
  if (isJsonName(filename)) return elementsOf(content).map(asText).filter(Boolean);
  return rowsOf(content).flatMap(([id = '']) => (ID_PATTERN.test(id) ? id : []));
}

export function parseMappings(content: string, filename: string): NamedFileId[] {
  if (!isJsonName(filename)) {
    return rowsOf(content).flatMap(([fileId = '', originalName]) =>
      originalName !== undefined && ID_PATTERN.test(fileId) ? { fileId, originalName } : [],
    );
  }
  return elementsOf(content)
    .filter(isRecord)
    .map((row) => ({
      fileId: asText(row.fileId || row.file_id || row.id),
      originalName: asText(row.originalName || row.original_name || row.name),
    }))
    .filter(({ fileId }) => fileId !== '');
}

function isJsonName(filename: string): boolean {
  return filename.toLowerCase().split('.').at(-1) === 'json';
}

function elementsOf(content: string): unknown[] {
  const value: unknown = JSON.parse(content);
  return Array.isArray(value) ? value : [];
}

function rowsOf(content: string): string[][] {
  return content.split(/[\r\n]+/).map((line) => line.split(',').map(stripQuotes));
}

function stripQuotes(cell: string): string {
  return cell
    .trim()
    .replace(/^["']|["']$/g, '')
    .trim();
}

/** Nothing for what is no id or name in any spelling, such as an object. */
function asText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}
