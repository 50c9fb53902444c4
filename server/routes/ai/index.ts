import type Router from '@koa/router';
import { aiRoutes } from './generation';
import { llamacppRoutes } from './llamacpp';
import { ollamaRoutes } from './ollama';
import { watchRoutes } from './watch';

export const aiRouters: readonly Router[] = [aiRoutes, ollamaRoutes, watchRoutes, llamacppRoutes];
