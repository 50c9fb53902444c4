import type { DestinationRunResult, FtpDestination } from '../../../common/agencies/deliveries/destinations';
import { getLogger } from '../../lib/logger/registry';
import type { Logger } from '../../lib/logger/types';

export function destinationLog({ name }: FtpDestination): Logger {
  return getLogger('ftp-destinations').child({ destination: name });
}

/** For the log. The page words the result itself, in the user's language. */
export function englishRunSummary({
  files,
  total,
  remoteDir,
  stopped,
  cut,
  csv,
}: DestinationRunResult): string {
  const sent = files.filter((file) => file.ok).length;
  const failed = files.length - sent;
  const count = sent === total && !stopped ? `${total} file${total === 1 ? '' : 's'}` : `${sent} of ${total}`;
  const cutFiles = cut.map(({ name, deleted }) => `${name} (${deleted ? 'deleted' : 'NOT deleted'})`);
  return [
    `${count} sent to ${remoteDir}`,
    failed > 0 && `${failed} failed`,
    stopped && `stopped (${stopped})`,
    cut.length > 0 && `cut: ${cutFiles.join(', ')}`,
    csv.state === 'sent' && 'CSV sent',
    csv.state === 'failed' && `CSV not sent — ${csv.reason || 'unknown error'}`,
  ]
    .filter(Boolean)
    .join(' · ');
}
