import { useEffect, useState } from 'react';
import { isDialogOpen } from '../../lib/shell/dialogs';
import { isGridEditLocked, onGridEditChange } from '../../lib/view/grid-edit-lock';
import { screen } from '../workspace/state/screen-state';

const WIDEST_PHONE_PX = 767;

/**
 * Whether the page suits a phone better than a desktop. The kind of device counts only at the start; from
 * the first resize on the width alone decides, so that a tablet turned sideways gets the whole screen.
 *
 * A new layout would take away what is open: picked files, the news of an upload, an edit that is not saved. It
 * waits for the end of these.
 */
export function useIsMobileLayout(): boolean {
  const [mobile, setMobile] = useState(() => isPhoneOrTablet() || isNarrow());
  useEffect(() => {
    let isWaiting = false;
    const decide = () => {
      isWaiting = isDialogOpen() || isGridEditLocked() || screen.get().importing;
      if (!isWaiting) setMobile(isNarrow());
    };
    const decideAtLast = () => {
      if (isWaiting) decide();
    };
    // Dialogs are put right into the body.
    const dialogs = new MutationObserver(decideAtLast);
    dialogs.observe(document.body, { childList: true });
    const waysOut = [onGridEditChange(decideAtLast), screen.subscribe(decideAtLast)];
    window.addEventListener('resize', decide);
    return () => {
      dialogs.disconnect();
      for (const leave of waysOut) leave();
      window.removeEventListener('resize', decide);
    };
  }, []);
  return mobile;
}

const isPhoneOrTablet = () => /Mobi|Android|iPhone|iPad/i.test(navigator.userAgent);
const isNarrow = () => window.innerWidth <= WIDEST_PHONE_PX;
