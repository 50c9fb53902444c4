import type { TrackedAgency } from '../../common/agencies/agencies';
import type { Program } from './program';
import type { World } from './world';

/** The agency decides on half of what it has in review, and the photographer presses "Check approval". */
export async function reviewAndCheck(world: World, program: Program, agency: TrackedAgency): Promise<void> {
  const inReview = agency === 'shutterstock' ? world[agency].names('pending') : world[agency].names('review');
  for (const name of new Set(inReview)) {
    const luck = world.random();
    if (luck < 0.3) world[agency].approve(name);
    else if (luck < 0.5) world[agency].reject(name);
  }
  await program.ask('POST', `/api/microstock/${agency}/check-approval`, {});
}
