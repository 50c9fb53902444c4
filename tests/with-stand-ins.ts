import { onTestFinished } from 'vitest';
import { type StandInName, startStandIns } from './stand-ins/starter';

/** Fresh stand-ins for one test, known to the server of `runLibraryServer` or `runPage`, or to any open database. */
export async function withStandIns<Name extends StandInName>(...names: Name[]) {
  const { standIns, close, ...rest } = await startStandIns(names);
  onTestFinished(close);
  return { ...standIns, ...rest };
}
