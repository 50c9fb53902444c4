import { version } from '../../../package.json';

const env: Record<string, string | undefined> = import.meta.env;

export const APP_VERSION = version;

/** Short commit hash and ISO time of the build; empty where nobody built anything, as in development. */
export const BUILD_HASH = env.VITE_BUILD_HASH ?? '';
export const BUILD_TIME = env.VITE_BUILD_TIME ?? '';
