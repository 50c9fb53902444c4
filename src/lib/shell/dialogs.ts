const OPEN_DIALOG = ':is([role="dialog"], [role="alertdialog"]):not([data-state="closed"])';

/** Page-wide shortcuts ask this first: while a dialog is open its keys are its own. */
export function isDialogOpen(): boolean {
  try {
    return document.querySelector(OPEN_DIALOG) !== null;
  } catch {
    return true;
  }
}
