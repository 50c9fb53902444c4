import { basename } from 'node:path';
import Router from '@koa/router';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import {
  type ApprovalCounts,
  type ApprovalListAnswer,
  type FileApproval,
  type FolderApprovalsAnswer,
  isVerdict,
} from '../../../common/agencies/approvals';
import { errorText } from '../../lib/error-text';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { folderExists } from '../../services/sources/scanner';
import { type ApprovalEntry, clearApproval, storeReadOf } from '../../services/status-controller';
import { importVerdicts } from '../../submission/checks/verdicts/verdict-import';
import { loadVerdictReaders, VERDICT_NEEDED } from './approval-checks';
import { forTrackedAgency, plainError } from './plain-answers';

/** The verdicts that are stored. */
export const approvalRoutes = new Router({ prefix: '/api/microstock' });

approvalRoutes.get(
  '/:agency/approval-list',
  forTrackedAgency((ctx, agency) => {
    const { status, since, limit, offset } = ctx.query;
    if (!isVerdict(status))
      return plainError(ctx, 400, "Query param status must be 'approved' or 'rejected'");
    const range = { since: textOf(since), limit: wholeNumberOf(limit), offset: wholeNumberOf(offset) };
    ctx.body = { items: storeReadOf(agency).getApprovalList(status, range) } satisfies ApprovalListAnswer;
  }),
);

approvalRoutes.get(
  '/:agency/approval-count',
  forTrackedAgency((ctx, agency) => {
    const store = storeReadOf(agency);
    ctx.body = {
      approved: store.getApprovalCount('approved'),
      rejected: store.getApprovalCount('rejected'),
      fileIdCount: store.getFileIdCount(),
    } satisfies ApprovalCounts;
  }),
);

approvalRoutes.get(
  '/:agency/approval-status',
  forTrackedAgency(async (ctx, agency) => {
    const folder = textOf(ctx.query.folder);
    if (!folder) return plainError(ctx, 400, "Missing 'folder' query parameter.");
    if (!(await folderExists(folder))) return plainError(ctx, 404, 'Folder not found.');
    ctx.body = folderApprovals(agency, folder);
  }),
);

approvalRoutes.post(
  '/:agency/delete-approval',
  forTrackedAgency((ctx, agency) => {
    const { status } = bodyOf(ctx);
    if (!isVerdict(status)) return plainError(ctx, 400, VERDICT_NEEDED);
    ctx.body = { deleted: clearApproval(agency, status) };
  }),
);

approvalRoutes.post(
  '/:agency/import-approval',
  forTrackedAgency(async (ctx, agency) => {
    const body = bodyOf(ctx);
    const [status, content, filename] = [body.status, textOf(body.content), textOf(body.filename)];
    if (!isVerdict(status)) return plainError(ctx, 400, VERDICT_NEEDED);
    if (!content || !filename) return plainError(ctx, 400, 'Body must include content and filename');
    const readers = await loadVerdictReaders(agency);
    try {
      const answer = importVerdicts(agency, readers, { status, content, filename });
      if ('refusal' in answer) return plainError(ctx, 400, answer.refusal);
      ctx.body = answer;
    } catch (error) {
      plainError(ctx, 400, `Failed to parse file: ${errorText(error)}`);
    }
  }),
);

function folderApprovals(agency: TrackedAgency, folder: string): FolderApprovalsAnswer {
  const store = storeReadOf(agency);
  const files = [...store.getStatusForFolder(folder)].flatMap(([path, { fileId }]) =>
    fileId ? { name: basename(path), fileId } : [],
  );
  const verdicts = store.getApprovalForFileIds(files.map(({ fileId }) => fileId));
  return {
    approvals: Object.fromEntries(
      files.map(({ name, fileId }) => [name, fileApprovalOf(verdicts.get(fileId))]),
    ),
  };
}

function fileApprovalOf(entry: ApprovalEntry | undefined): FileApproval {
  if (!entry || !isVerdict(entry.status)) return { status: 'pending' };
  return {
    status: entry.status,
    reason: entry.reason ?? entry.rejectionReason,
    dateSubmitted: entry.dateSubmitted,
    dateReviewed: entry.dateReviewed ?? entry.rejectionDate,
  };
}

function wholeNumberOf(value: unknown): number | undefined {
  const number = Number.parseInt(textOf(value), 10);
  return Number.isSafeInteger(number) ? number : undefined;
}
