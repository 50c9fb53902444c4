import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderData } from '../../../../common/library/records';
import { describeServerError } from '../../../lib/client/api';
import { parentFolderOf } from '../../../lib/files/paths';
import { runHintAction } from '../../../lib/folders/folder-data';
import { notify } from '../../../lib/shell/toast';

/**
 * Looks up the country in which a file was taken. That may take a while: what the user typed meanwhile stays, and
 * an answer for a file that is not shown any more reaches nobody.
 */
export function useCountryDetection(filePath: string, country: string, onFound: (country: string) => void) {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const [detectingFor, setDetectingFor] = useState<string | null>(null);
  const shown = useRef<{ filePath: string; country: string; onFound: typeof onFound } | null>(null);
  useEffect(() => {
    shown.current = { filePath, country, onFound };
    return () => {
      shown.current = null;
    };
  });

  const detect = async () => {
    setDetectingFor(filePath);
    try {
      const folder = parentFolderOf(filePath);
      const place = await runHintAction<Pick<FolderData, 'gps-location'>>(folder, 'detect-location', {
        file: filePath,
      });
      // The server has noted the place in the hints of the folder too.
      void queryClient.invalidateQueries({ queryKey: ['folder-data', folder] });
      const found = countryOf(place['gps-location']);
      const now = shown.current;
      if (found && now?.filePath === filePath && now.country === country) now.onFound(found);
    } catch (error) {
      notify.error(describeServerError(error, t));
    } finally {
      setDetectingFor((current) => (current === filePath ? null : current));
    }
  };

  return { detect, isDetecting: detectingFor === filePath };
}

/** A place reads "City, Country", or only one of them. */
function countryOf(location: string): string {
  return location.split(', ').at(-1)?.trim() ?? '';
}
