import { getLogger } from '../../lib/logger/registry';

/** Never give it the session token, a cookie or the text of a page. */
export const log = () => getLogger('depositphotos');
