import { atFirstUse } from '../common/at-first-use';

/* The two halves of the tab. Most starts never open it, so it is loaded when it is. */

export const ReleasesTabList = atFirstUse(async () => (await import('./ReleaseModelList')).ReleaseModelList);
export const ReleasesTabDetail = atFirstUse(
  async () => (await import('./ReleaseManagerDetail')).ReleaseManagerDetail,
);
