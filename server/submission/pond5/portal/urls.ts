import { AGENCIES } from '../../../../common/agencies/agencies';

const POND5_BASE_URL = AGENCIES.pond5.website;
/** Without the prefix Pond5 may redirect to the account's own language, and drops the query on the way. */
const POND5_EN_ROOT = `${POND5_BASE_URL}/en`;

export const POND5_MY_UPLOADS_URL = `${POND5_EN_ROOT}/index.php?page=my_uploads`;
export const POND5_APPLY_CSV_URL = `${POND5_EN_ROOT}/index.php?page=apply_csv`;

export const NEEDS_EDITS_STATUS = 21;
const NEWEST_FIRST_ORDBY = 102;
/** The most that Pond5 allows. A page with fewer clips is the last. */
export const MAX_PER_PAGE = 800;

/** Pages count from 1. */
export function buildMyUploadsUrl(pageNum: number): string {
  return `${POND5_MY_UPLOADS_URL}&status=${NEEDS_EDITS_STATUS}&ordby=${NEWEST_FIRST_ORDBY}&max_per_page=${MAX_PER_PAGE}&pagenum=${pageNum}`;
}
