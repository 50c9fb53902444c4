import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConnectionStage, ConnectionTestResult, EndpointProbe } from '../../../../common/ai/readiness';
import { describeServerError, fetchJson } from '../../client/api';
import { useOneRequest } from '../../client/one-request';
import { flushPendingSettingWrites } from '../../client/pending-writes';
import { unlockCredentials } from '../../settings/credentials';
import type { Translate } from '../../text/i18n';
import { useLatest } from '../../view/use-latest';
import type { ModelCount } from '../llamacpp/catalogue';
import { cloudKeysInUse } from './cloud-keys';
import type { ProviderField } from './selection-rules';
import type { AiStep } from './setting-keys';

interface ConnectionTestOutcome {
  ok: boolean;
  message: string;
  /** Only when there are several. */
  endpoints?: EndpointProbe[];
}

interface TestState {
  isTesting: boolean;
  result: ConnectionTestOutcome | null;
  stages: Partial<Record<ProviderField, ConnectionStage>>;
  /** What the provider offers, as suggestions for the model field. */
  models: string[];
}

export interface ConnectionTest extends TestState {
  runTest: () => Promise<void>;
  onFieldEdit: (field: ProviderField) => void;
}

const TEST_ROUTES: Record<AiStep, string> = { vision: '/api/ai/test', extract: '/api/ai/test-extract' };

const UNTESTED: TestState = { isTesting: false, result: null, stages: {}, models: [] };

/** An edit voids the verdict on its field, and on those that were tested with its help. */
const STAGE_RESETS: Record<ProviderField, ProviderField[]> = {
  apiUrl: ['apiUrl', 'apiKey', 'model'],
  apiKey: ['apiKey', 'model'],
  model: ['model'],
};

export function useConnectionTest(
  step: AiStep,
  onSuccess: () => void,
  activeProviderKey: string,
  offered?: ModelCount,
): ConnectionTest {
  const { t } = useTranslation('ai');
  const request = useOneRequest();
  const latestOnSuccess = useLatest(onSuccess);
  const [state, setState] = useState(UNTESTED);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was said of one provider says nothing of the next
  useEffect(() => {
    request.abort();
    setState(UNTESTED);
  }, [activeProviderKey, request]);

  const runTest = async () => {
    const signal = request.begin();
    setState(({ models }) => ({ ...UNTESTED, models, isTesting: true }));
    try {
      // The server tests what is stored, not what the fields show.
      await flushPendingSettingWrites();
      const refusal = await unlockCredentials(cloudKeysInUse());
      if (refusal) throw new Error(refusal);
      const answer = await fetchJson<ConnectionTestResult>(withVerifyModel(TEST_ROUTES[step]), { signal });
      if (signal.aborted) return;
      setState({
        isTesting: false,
        result: outcomeOf(answer, t, offered),
        stages: Object.fromEntries((answer.stages ?? []).map((stage) => [stage.field, stage])),
        models: answer.models ?? [],
      });
      if (answer.ok) latestOnSuccess.current();
    } catch (error) {
      if (signal.aborted) return;
      const message = describeServerError(error, t) || t('provider.networkError');
      setState({ ...UNTESTED, result: { ok: false, message } });
    }
  };

  const onFieldEdit = (field: ProviderField) =>
    setState((before) => {
      const verdicts = Object.values(before.stages);
      const kept = verdicts.filter((stage) => !STAGE_RESETS[field].includes(stage.field));
      if (kept.length === verdicts.length) return before;
      return { ...before, stages: Object.fromEntries(kept.map((stage) => [stage.field, stage])) };
    });

  return { ...state, runTest, onFieldEdit };
}

function withVerifyModel(route: string): string {
  return `${route}${route.includes('?') ? '&' : '?'}verifyModel=1`;
}

function outcomeOf(answer: ConnectionTestResult, t: Translate, offered?: ModelCount): ConnectionTestOutcome {
  const { ok, endpoints } = answer;
  if (endpoints) {
    const counts = { ok: endpoints.filter((endpoint) => endpoint.ok).length, total: endpoints.length };
    return { ok, endpoints, message: t('ai:provider.endpointsOk', counts) };
  }
  const message = ok
    ? connectedMessage(answer, t, offered)
    : answer.error || t('ai:provider.connectionFailed');
  return { ok, message };
}

function connectedMessage(answer: ConnectionTestResult, t: Translate, offered?: ModelCount): string {
  const provider = providerLabel(answer.provider, t);
  const count = offered?.count ?? answer.models?.length;
  if (count === undefined) return t('ai:provider.connectedNamed', { provider });
  const key = offered?.visionRestricted
    ? 'ai:provider.connectedWithVisionCount'
    : 'ai:provider.connectedWithCount';
  return t(key, { provider, count });
}

function providerLabel(provider: string | undefined, t: Translate): string {
  if (provider === 'llamacpp') return 'llama.cpp';
  return provider === 'ollama' ? 'Ollama' : t('ai:provider.cloudApi');
}
