/*
 * Lists the dynamic-DNS and WAN address routers, without the open handshake router.
 */
import type Router from '@koa/router';
import { ddnsRoutes } from './ddns';
import { wanIpRoutes } from './wan-ip';

export const remoteRouters: readonly Router[] = [ddnsRoutes, wanIpRoutes];
