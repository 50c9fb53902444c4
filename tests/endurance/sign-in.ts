/* The person at the sign-in windows. */
import { portalWindows } from './processes';
import type { World } from './world';

/** With the end of each one's profile name. */
export const PORTALS = {
  adobe: 'as',
  shutterstock: 'ss',
  getty: 'getty',
  pond5: 'pond5',
  depositphotos: 'depositphotos',
} as const;

export type Portal = keyof typeof PORTALS;
export type SignIns = ReturnType<typeof createSignIns>;

export function createSignIns(world: World) {
  const { adobe, shutterstock, getty, pond5, depositphotos } = world;
  const served = new Set<number>();
  let shunned: Portal | undefined;

  const windowOf = (portal: Portal) =>
    portalWindows(world.folder).find(({ profile }) => profile === PORTALS[portal]);

  /** From now on the person signs in everywhere but there. */
  function shun(portal?: Portal): void {
    shunned = portal;
    adobe.state.plays.userSendsSignIn = portal !== 'adobe';
    shutterstock.state.plays.userSendsSignIn = portal !== 'shutterstock';
    depositphotos.state.plays.userLogsIn = portal !== 'depositphotos';
    getty.state.plays.humanCheck = portal === 'getty';
  }
  shun();

  return {
    shun,
    windowOf,
    /** The other sign-in pages are sent by their plays. */
    async turn() {
      const window = windowOf('pond5');
      if (!window || served.has(window.pid) || shunned === 'pond5') return;
      served.add(window.pid);
      pond5.user.click('#login');
    },
  };
}
