export const SEL = {
  /** Its presence is the sign of a rendered page. */
  assetCard: 'div[data-testid="asset-card"]',
  assetCheckbox: 'span[data-testid="asset-checkbox"]',
  /** Its `aria-label` carries the card's name. */
  checkboxInput: 'input[type="checkbox"]',
  cardCaption: '[class*="bodyStaticMd"]',
  muiCheckbox: 'span.MuiCheckbox-root, span[class*="Checkbox"], .PrivateSwitchBase-root',
  muiContained: 'button.MuiButton-contained, button.MuiButton-containedPrimary',
  allButtons: 'button, a[role="button"], a.MuiButton-root',
} as const;

export const SUBMIT_KEYWORDS = ['submit', 'send to review', 'send for review', 'review'];

export const SUBMIT_BY_ATTRIBUTE = [
  'button[data-testid*="submit" i]',
  'button[aria-label*="submit" i]',
  'button[data-testid*="review" i]',
  'button[aria-label*="review" i]',
];

export const DELETE_SEL = {
  deleteButton: '[data-testid="asset.delete-button"]',
  confirmDeleteButton: '[data-testid="delete-asset-btn"]',
} as const;

/** The language switch in the footer. */
export const LANG_SEL = {
  trigger: 'div[aria-label="select_language"]',
  root: '.MuiInputBase-root',
  englishOption: 'li[role="option"][data-value="en"]',
  /** To be looked for inside `root` only: the sort order has such an input too. */
  nativeInput: 'input.MuiSelect-nativeInput',
} as const;

export const NOTIFICATION_SELECTOR = '[data-testid^="notification"]';
