/* How a chunk of an Adobe Stock run can end. These are stored in the history and compared byte for byte. */

export const ADOBE_WEEKLY_LIMIT_ERROR = 'WEEKLY_LIMIT';
export const ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR = 'CONTENT_TYPE_UNVERIFIED';

export const ADOBE_LIMIT_MESSAGE =
  'Adobe would not take this batch: either too much of your content is already awaiting moderation, or you have reached your periodic submission limit. Adobe reports both the same way and does not say which one applies.';

export const ADOBE_CONTENT_TYPE_MESSAGE =
  'Adobe did not take over the content type of some files, so these were not submitted. It lets only contributors with 100 downloads or more send editorial photos.';

export const ADOBE_PAYMENT_MESSAGE =
  'Adobe would not take this batch because the account has no payment provider set up. Configure the payment provider in your Adobe Stock contributor account, then run again.';

/** The page shows a reached limit and a missing field alike, so this one does not end the run. */
export const ADOBE_SUBMIT_DISABLED_MESSAGE =
  "Adobe's Submit button stayed disabled: the weekly limit may be reached, or a required field is missing.";
