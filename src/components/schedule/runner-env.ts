import { pageQueryClient } from '../../lib/client/query-client';
import { folderContentsQuery } from '../../lib/folders/listing/folder-contents';
import { enqueueByFolder } from '../../processing/ai/enqueue';
import type { ScheduleRunnerEnv } from '../../processing/schedule/environment';
import { sortByProcess } from '../workspace/state/work';

export const SCHEDULE_RUNNER_ENV: ScheduleRunnerEnv = {
  fetchListing: async (folder, staleTime) =>
    pageQueryClient()?.fetchQuery({ ...folderContentsQuery(folder), staleTime, retry: false }),
  dispatchAi: (files) => enqueueByFolder(files, { onBeforeEnqueue: sortByProcess, onlyMissing: true }),
};
