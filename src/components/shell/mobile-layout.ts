import { useEffect, useState } from 'react';

const WIDEST_PHONE_PX = 767;

/**
 * Whether the page suits a phone better than a desktop. The kind of device counts only at the start; from
 * the first resize on the width alone decides, so that a tablet turned sideways gets the whole screen.
 */
export function useIsMobileLayout(): boolean {
  const [mobile, setMobile] = useState(() => isPhoneOrTablet() || isNarrow());
  useEffect(() => {
    const onResize = () => setMobile(isNarrow());
    window.addEventListener('resize', onResize);
    return () => window.removeEventListener('resize', onResize);
  }, []);
  return mobile;
}

const isPhoneOrTablet = () => /Mobi|Android|iPhone|iPad/i.test(navigator.userAgent);
const isNarrow = () => window.innerWidth <= WIDEST_PHONE_PX;
