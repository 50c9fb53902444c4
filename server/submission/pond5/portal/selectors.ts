/** Nothing is found by its label: Pond5 translates them. */
export const POND5_SEL = {
  clipCheckbox: 'input[name^="ASITEM"]',
  rowFilenameInput: 'input[name^="BSITEM"]',
  uploadDashboardTrigger: '#p5_km_uploadbtn',
  /** A lookup of its own. In one list with the id, whichever comes first in the document would win. */
  uploadDashboardTriggerFallback: '.js-uploadModal',
  uppyFileInput: '.uppy-Dashboard input[type="file"]',
  uploadsFilterForm: '#searchform',
  passwordField: 'input[type="password"]',
  /** The service's monitoring script is on ordinary pages too; only its frame is a challenge. */
  dataDomeChallengeIframe: 'iframe[title="DataDome CAPTCHA"], iframe[src*="captcha-delivery.com"]',
} as const;
