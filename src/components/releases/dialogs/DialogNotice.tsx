import { type ReactElement, useState } from 'react';
import { Notice } from '../../ui/display';
import { useManaged } from '../state/manager';

/** The tab's notice line lies behind an open dialog, which therefore repeats what is said while it is open. */
export function DialogNotice({ alsoEarlier = false }: { alsoEarlier?: boolean }): ReactElement | null {
  const notice = useManaged('notice');
  const [earlier] = useState(notice);
  if (!notice || (notice === earlier && !alsoEarlier)) return null;
  return (
    <div role="alert" className="flex-none px-4 pb-3">
      <Notice tone={notice.tone} className="wrap-anywhere select-text">
        {notice.text}
      </Notice>
    </div>
  );
}
