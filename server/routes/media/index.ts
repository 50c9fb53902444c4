import type Router from '@koa/router';
import { streamRoutes } from './media-stream';
import { thumbnailRoutes } from './thumbnails';
import { videoToolRoutes } from './video-tools';

export const mediaRouters: readonly Router[] = [streamRoutes, thumbnailRoutes, videoToolRoutes];
