import type { LogDomain } from './types';

interface TagTarget {
  domain: LogDomain;
  op?: string;
}

const TAG_MAP = new Map<string, TagTarget>([
  ['AdobeStock', { domain: 'adobe' }],
  ['adobe', { domain: 'adobe' }],
  ['adobe-api', { domain: 'adobe', op: 'api' }],
  ['adobe-captcha', { domain: 'adobe', op: 'captcha' }],
  ['adobe-login', { domain: 'adobe', op: 'login' }],
  ['adobe-portal-test', { domain: 'adobe', op: 'portal-test' }],
  ['adobe-review', { domain: 'adobe', op: 'review' }],
  ['adobe-session', { domain: 'adobe', op: 'session' }],
  ['ShutterStock', { domain: 'shutterstock' }],
  ['SS', { domain: 'shutterstock' }],
  ['Getty/Istock', { domain: 'getty' }],
  ['getty', { domain: 'getty' }],
  ['getty-csv', { domain: 'getty', op: 'csv' }],
  ['getty-meta', { domain: 'getty', op: 'meta' }],
  ['getty-s3', { domain: 'getty', op: 's3' }],
  ['getty-api-upload', { domain: 'getty', op: 'api-upload' }],
  ['getty-submit', { domain: 'getty', op: 'submit' }],
  ['getty-drain', { domain: 'getty', op: 'drain' }],
  ['pipeline', { domain: 'pond5' }],
  ['Dreamstime', { domain: 'dreamstime' }],
  ['Depositphotos', { domain: 'depositphotos' }],
  ['ai', { domain: 'ai' }],
  ['jobs', { domain: 'jobs' }],
  ['browser', { domain: 'browser' }],
  ['approval', { domain: 'browser', op: 'approval' }],
  ['captcha', { domain: 'browser', op: 'captcha' }],
  ['files', { domain: 'files' }],
  ['exif', { domain: 'files', op: 'exif' }],
  ['exif-write', { domain: 'files', op: 'exif-write' }],
  ['exif-stamp', { domain: 'files', op: 'stamp' }],
  ['scan', { domain: 'files', op: 'scan' }],
  ['thumb', { domain: 'files', op: 'thumb' }],
  ['workspaces', { domain: 'files', op: 'workspaces' }],
  ['tools', { domain: 'files', op: 'tools' }],
  ['ffmpeg', { domain: 'files', op: 'ffmpeg' }],
  ['fps-fix', { domain: 'files', op: 'fps-fix' }],
  ['video-date', { domain: 'files', op: 'video-date' }],
  ['db', { domain: 'db' }],
  ['db-maintenance', { domain: 'db', op: 'maintenance' }],
  ['FolderWatcher', { domain: 'watcher' }],
  ['Watch', { domain: 'watcher' }],
  ['watch', { domain: 'watcher' }],
  ['badge', { domain: 'watcher', op: 'badge' }],
  ['ddns', { domain: 'ddns' }],
  ['ms-report', { domain: 'ms-report' }],
  ['earnings-report', { domain: 'ms-report', op: 'earnings' }],
  ['earnings-getty', { domain: 'ms-report', op: 'earnings-getty' }],
  ['events', { domain: 'http', op: 'sse' }],
  ['stream', { domain: 'http', op: 'stream' }],
  ['api', { domain: 'http', op: 'api' }],
]);

/** Every upload destination of the user's own has a tag with its name; they share one domain. */
const TAG_PREFIX_MAP: readonly (readonly [string, LogDomain])[] = [['ftp-dest:', 'ftp-destinations']];

const FALLBACK_DOMAIN: LogDomain = 'jobs';

/** The domain and operation behind a free-form tag. */
export function targetOfTag(tag: string): TagTarget {
  const known = TAG_MAP.get(tag);
  if (known) return known;
  const prefixed = TAG_PREFIX_MAP.find(([prefix]) => tag.startsWith(prefix));
  return { domain: prefixed?.[1] ?? FALLBACK_DOMAIN, op: tag };
}
