import type Router from '@koa/router';
import { llamacppRoutes } from './llamacpp';

export const aiRouters: readonly Router[] = [llamacppRoutes];
