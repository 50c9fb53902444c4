import Router from '@koa/router';
import type { LoginTestAnswer } from '../../../common/agencies/accounts';
import { AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { errorText } from '../../lib/error-text';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { loadAgency } from '../../submission/agencies';
import type { AgencyAccount } from '../../submission/core/account';
import { forTrackedAgency, withPlainErrors } from './plain-answers';

/** Behind the logins in the settings. An answer may take as long as the user needs to sign in. */
export const accountRoutes = new Router({ prefix: '/api/microstock' });

accountRoutes.post(
  '/:agency/test-connection',
  forTrackedAgency(async (ctx, agency) => {
    const scope = textOf(ctx.query.scope) || textOf(bodyOf(ctx).scope);
    ctx.body = await loadAccount(agency)
      .then((account) => account.testConnection(scope))
      .catch((error): LoginTestAnswer => ({ success: false, error: errorText(error) }));
  }),
);

accountRoutes.post(
  '/adobe/open-sftp-panel',
  withPlainErrors(async (ctx) => {
    const { openSftpPanel } = await loadAccount('adobe');
    if (!openSftpPanel) throw new Error('The SFTP panel is not available.');
    await openSftpPanel();
    ctx.body = { ok: true };
  }),
);

async function loadAccount(agency: TrackedAgency): Promise<AgencyAccount> {
  const account = await (await loadAgency(agency)).account?.();
  if (!account) throw new Error(`${AGENCIES[agency].name} is not available in this version.`);
  return account;
}
