import type { DepositphotosSummary } from '../../../../common/agencies/deliveries/depositphotos';

const LISTS = [
  'alreadyOnDepositphotos',
  'markedUploaded',
  'sent',
  'alreadyInFtp',
  'partialInFtp',
  'interrupted',
  'notSent',
] as const;

/** Every name ends in exactly one of the lists. */
export interface Transferred
  extends Pick<DepositphotosSummary, (typeof LISTS)[number] | 'connectionsRefused'> {
  /** When each sent file was through. */
  transferredAt: Map<string, number>;
}

export function nothingTransferred(): Transferred {
  const left = { alreadyOnDepositphotos: [], markedUploaded: [], alreadyInFtp: [], partialInFtp: [] };
  return { ...left, sent: [], interrupted: [], notSent: [], transferredAt: new Map() };
}

export function addToSummary(summary: DepositphotosSummary, transferred: Transferred): void {
  for (const list of LISTS) summary[list] = summary[list].concat(transferred[list]);
  if (transferred.connectionsRefused) summary.connectionsRefused = transferred.connectionsRefused;
}
