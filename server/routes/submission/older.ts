import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import Router, { type RouterContext } from '@koa/router';
import { isTrackedAgency, TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import type { BrowserLockFlow } from '../../../common/agencies/browser';
import { errorText } from '../../lib/error-text';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { getLogger } from '../../lib/logger/registry';
import { loadAgency } from '../../submission/agencies';
import { PROFILE_DIRS, resolveProfileDir } from '../../submission/browser/profiles';
import { inProfileFlow, type OlderOperations } from '../../submission/core/account';
import { plainError, withPlainErrors } from './plain-answers';

/** From before the jobs. The page calls none of these any more, but scripts may. */
export const olderAgencyRoutes = new Router({ prefix: '/api/microstock' });

/** Chrome's cookie database takes about 16 KB while it is empty. */
const SIGNED_IN_COOKIE_BYTES = 20_480;

/** Those that signed in through this router since the start. */
const loginState = new Set<TrackedAgency>();

olderAgencyRoutes.get(
  '/:agency/status',
  forAgency(async (ctx, agency) => {
    ctx.body = { loggedIn: loginState.has(agency) || (await hasCookieData(agency)) };
  }),
);

olderAgencyRoutes.post(
  '/:agency/login',
  forAgency(async (ctx, agency) => {
    if (agency === 'getty') {
      return plainError(ctx, 400, 'Getty login is handled via the pipeline. Use Settings → Test Connection.');
    }
    await answerFlow(ctx, agency, 'login', async ({ login }) => {
      const { ok, error } = await login();
      if (!ok) throw new Error(error || 'Login failed.');
      loginState.add(agency);
      return { success: true };
    });
  }),
);

olderAgencyRoutes.get(
  '/:agency/images',
  forAgency((ctx, agency) =>
    answerFlow(ctx, agency, 'list-images', async ({ listImages }) => ({
      images: await listImages(ctx.query.headless !== 'false'),
    })),
  ),
);

olderAgencyRoutes.post(
  '/:agency/submit',
  forAgency((ctx, agency) => {
    const { csvPath, aiGenerated, dryRun, headless } = bodyOf(ctx);
    return answerFlow(ctx, agency, 'legacy-submit', ({ submit }) =>
      submit({
        csvPath: textOf(csvPath) || undefined,
        aiGenerated: aiGenerated === true,
        // It sends everything that waits on the portal: only a plain "no" ends the rehearsal.
        dryRun: dryRun !== false,
        headless: headless === true,
      }),
    );
  }),
);

function forAgency(handle: (ctx: RouterContext, agency: TrackedAgency) => unknown) {
  return withPlainErrors((ctx) => {
    const { agency } = ctx.params;
    if (isTrackedAgency(agency)) return handle(ctx, agency);
    plainError(ctx, 400, `Invalid agency: ${agency}. Use: ${TRACKED_AGENCIES.join(', ')}`);
  });
}

const FLOW_WORDS = {
  login: 'Login',
  'list-images': 'List',
  'legacy-submit': 'Submit',
} satisfies Partial<Record<BrowserLockFlow, string>>;

async function answerFlow(
  ctx: RouterContext,
  agency: TrackedAgency,
  flow: keyof typeof FLOW_WORDS,
  run: (operations: OlderOperations) => Promise<object>,
): Promise<void> {
  const operations = (await (await loadAgency(agency)).account?.())?.older;
  if (!operations) return plainError(ctx, 400, `Not available for ${agency}. Use the pipeline.`);
  try {
    ctx.body = await inProfileFlow({ agency, flow }, () => run(operations));
  } catch (error) {
    getLogger(agency).error(`${FLOW_WORDS[flow]} error (${agency}): ${errorText(error)}`);
    throw error;
  }
}

async function hasCookieData(agency: TrackedAgency): Promise<boolean> {
  const database = join(resolveProfileDir(PROFILE_DIRS[agency]), 'Default', 'Network', 'Cookies');
  return stat(database).then(
    ({ size }) => size > SIGNED_IN_COOKIE_BYTES,
    () => false,
  );
}
