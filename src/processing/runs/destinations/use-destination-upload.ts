/*
 * Joins the run state of one destination with its upload targets and the confirm box, and adds the
 * start of an upload. A start first flushes pending setting writes, then asks the server, then
 * hands the new run id to the shared run store or tells why it was refused. A deleted destination
 * and a left file are told in a toast and close the box; other refusals stay in the open box as
 * startError.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type {
  DestinationUploadBody,
  DestinationView,
} from '../../../../common/agencies/deliveries/destinations';
import { destinationsQuery, startDestinationUpload } from '../../../lib/agencies/deliveries/destinations';
import { ftpTargetKey } from '../../../lib/agencies/upload-targets';
import { describeServerError, type ServerError } from '../../../lib/client/api';
import { flushPendingSettingWrites } from '../../../lib/client/pending-writes';
import { leftFileIn, numbersOf } from '../../../lib/files/numbers';
import { notify } from '../../../lib/shell/toast';
import type { Translate } from '../../../lib/text/i18n';
import { useLatest } from '../../../lib/view/use-latest';
import { type UploadInputs, type UploadTargets, useUploadTargets } from '../use-upload-targets';
import { destinationRunsOf } from './destination-runs';
import { type FtpRunView, useFtpDestinationRun } from './use-destination-run';

export interface FtpDestinationUpload extends FtpRunView, UploadTargets {
  /** Sends the files of the open question. */
  start: (remoteDir: string, csv: DestinationUploadBody['csv']) => Promise<void>;
  starting: boolean;
  startError: string | null;
}

export function useFtpDestinationUpload(
  destination: DestinationView,
  inputs: UploadInputs,
): FtpDestinationUpload {
  const { id, name } = destination;
  const { t } = useTranslation('operate');
  const queryClient = useQueryClient();
  const run = useFtpDestinationRun(destination);
  const targets = useUploadTargets(inputs, ftpTargetKey(id), run.running);
  const box = targets.confirm;
  const [starting, setStarting] = useState(false);
  const [startError, setStartError] = useState<string | null>(null);
  // Setting state while rendering is allowed here because the condition ends it: the next pass
  // finds null. Without this, the error of a closed box would still stand in the next one.
  if (!box && startError !== null) setStartError(null);

  const tellGone = () => notify.error(t('ftpDestinations.start.gone', { name }));
  // The card of a deleted destination goes, and takes its open box with it.
  const onLeaving = useLatest(() => {
    // The result is undefined while no list is cached, and only a plain false counts as deleted.
    // Leaving the page while the destination is still listed therefore raises no toast.
    const isListed = queryClient.getQueryData(destinationsQuery.queryKey)?.some((other) => other.id === id);
    if (box && isListed === false) tellGone();
  });
  // With no dependencies the cleanup waits for the unmount, and reading the ref only then gives it
  // the box of a late render, not of the first.
  useEffect(() => () => onLeaving.current(), []);

  const start: FtpDestinationUpload['start'] = async (remoteDir, csv) => {
    if (!box || starting) return;
    setStarting(true);
    setStartError(null);
    // The title that was typed a moment ago belongs in the file.
    await flushPendingSettingWrites();
    // The box is the one from the render that made this function, so folder, names and numbers
    // belong together even if the view changes during the waits.
    const outcome = await startDestinationUpload(
      id,
      { folder: box.folder, files: box.names, numbers: numbersOf(box.files), remoteDir, csv },
      t,
    );
    setStarting(false);
    // Success, a 404 and a left file all go on to close the box and have the destinations read
    // again. Any other refusal returns before that, so the box stays open for another try.
    if (outcome.ok) destinationRunsOf(queryClient).notifyStarted(id, outcome.body.runId, box.folder);
    else if (outcome.error.status === 404) tellGone();
    // The news of such a file close the box, and what stands in it.
    else if (leftFileIn(outcome.error)) notify.error(describeServerError(outcome.error, t));
    else return setStartError(wordRefusal(t, outcome.error, name));
    targets.closeConfirm();
    void queryClient.invalidateQueries({ queryKey: destinationsQuery.queryKey });
  };

  return { ...run, ...targets, start, starting, startError };
}

function wordRefusal(t: Translate, { code, message, params }: ServerError, name: string): string {
  if (code === 'busy') return t('ftpDestinations.start.busy', { name });
  // A limit that is absent or not a number gives NaN, which becomes 0 so that the text still gets
  // a count.
  if (code === 'too-many-runs')
    return t('ftpDestinations.start.tooManyRuns', { count: Number(params?.limit) || 0 });
  return t('ftpDestinations.start.failed', { message });
}
