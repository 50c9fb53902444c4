/* The portal translates every label, but not its markup. */

export const SIGN_IN_SEL = {
  username: '#new_session_username',
  password: '#new_session_password',
  button: '#sign_in',
} as const;

export const CREATE_BATCH_SEL = '[data-cy="create-batch-button"]';
/** Only for the day the hook is gone. */
export const CREATE_BATCH_TEXT = 'Create Batch';
export const APP_BAR_SEL = '[data-cy="app-bar"]';
/** The sign-in page has no application bar; its form ends the wait as well. */
export const BATCHES_READY_SEL = `${APP_BAR_SEL}, ${SIGN_IN_SEL.username}`;

const SUBMIT_BUTTON = 'button[@type="submit"]';

export const BATCH_SEL = {
  submissionTypeSelect: '#mui-component-select-submission_type',
  batchNameInput: 'input[name="submission_name"]',
  /** The nearest to the name's field, as soon as it can be pressed: a search field of the page has one, too. */
  createSubmitBtn: `xpath/.//input[@name="submission_name"]/ancestor::*[.//${SUBMIT_BUTTON}][1]//${SUBMIT_BUTTON}[not(@disabled)]`,
  fileInput: 'input#upload-contributions-button[type="file"]',
} as const;

export const CARD_SEL = '[data-cy="item-card"]';
export const CARD_FILE_NAME_SEL = '[data-cy="contribution-file-name"]';
export const CARD_ID_PREFIX = 'contribution-id-';
export const SKELETON_SEL = '[data-cy="batch-grid-skeleton-card"]';

/** By rank: a card that is still loading may show the not-ready icon as well. */
export const CARD_MARKERS = {
  ghost: '[data-cy="ghost-loader"]',
  invalid: '[data-cy="invalid-file-media"]',
  ready: '[data-cy="pending-icon"]',
  review: '[data-cy="review-icon"]',
  incomplete: '[data-cy="not-ready-icon"]',
} as const;

export const SUBMIT_SEL = '[data-cy="submit-button"]';
export const SUBMIT_OK_SEL = '[data-cy="alert-dialog-ok"]';
export const DELETE_SEL = '[data-cy="delete-button-large"]:not([disabled])';
export const DELETE_OK_SEL = '[data-cy="delete-contribution-dialog-ok"]';
