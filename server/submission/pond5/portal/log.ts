import { getLogger } from '../../../lib/logger/registry';

export const log = () => getLogger('pond5');
