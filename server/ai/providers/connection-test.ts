/*
 * Test Connection: a verdict for each field of the provider's form. A field that depends on a failed one is
 * skipped, so that one fault sends the user to one place. Starts no process.
 */
import { parseEndpoints } from '../../../common/ai/endpoints';
import type { ConnectionStage, ConnectionTestResult, EndpointProbe } from '../../../common/ai/readiness';
import { LLAMACPP_ROOT_URL } from '../llamacpp/address';
import { probeApiEndpoint, probeCloudModel, probeLlamacppRoot, probeOllamaEndpoint } from './probes';

interface ConnectionTest {
  /** Anything but "ollama" and "llamacpp" is an OpenAI-compatible endpoint. */
  provider: string;
  /** Either may list several endpoints, which must all pass. */
  ollamaUrl: string;
  apiUrl: string;
  apiKey: string;
  model?: string;
  /** Sends a cloud endpoint a request that it bills. */
  verifyModel?: boolean;
}

type Field = ConnectionStage['field'];

const NO_MODEL = 'No model is configured.';
const NO_ENDPOINT: EndpointProbe = {
  url: '',
  ok: false,
  error: 'No endpoint configured',
  failField: 'apiUrl',
};

export function runConnectionTest(test: ConnectionTest): Promise<ConnectionTestResult> {
  if (test.provider === 'ollama') return testOllama(test);
  return test.provider === 'llamacpp' ? testLlamacpp(test) : testCloud(test);
}

async function testOllama(test: ConnectionTest) {
  const probes = await probeAll(test.ollamaUrl, probeOllamaEndpoint);
  return resultOf('ollama', probes, buildOllamaStages(probes, test));
}

function buildOllamaStages(probes: EndpointProbe[], { model = '', verifyModel }: ConnectionTest) {
  const failed = probes.find(({ ok }) => !ok);
  const modelStage = verifyModel && !failed ? localModelStage(model, probes) : skipped('model');
  return [verdict('apiUrl', failed?.error), modelStage];
}

async function testLlamacpp(test: ConnectionTest) {
  const probe = await probeLlamacppRoot(test.apiKey);
  const stages = buildLlamacppStages(probe, test);
  return { ...probe, ok: probe.ok && stagesOk(stages), stages };
}

function buildLlamacppStages(probe: ConnectionTestResult, { model = '', verifyModel }: ConnectionTest) {
  // While the router is loading it has no list, which says nothing against the model.
  const stage =
    verifyModel && probe.ok && !probe.loading
      ? localModelStage(model, [{ url: LLAMACPP_ROOT_URL, models: probe.models }])
      : skipped('model');
  return [stage];
}

async function testCloud(test: ConnectionTest) {
  const probes = await probeAll(test.apiUrl, (url) => probeApiEndpoint(url, test.apiKey));
  const result = resultOf('api', probes, await buildCloudStages(probes, test));
  return probes.length > 1 ? { ...result, models: probes[0]?.models ?? [] } : result;
}

async function buildCloudStages(probes: EndpointProbe[], test: ConnectionTest): Promise<ConnectionStage[]> {
  const faultOf = (field: Field) => probes.find(({ failField }) => failField === field)?.error;
  const url = verdict('apiUrl', faultOf('apiUrl'));
  const key = url.status === 'pass' ? verdict('apiKey', faultOf('apiKey')) : skipped('apiKey');
  return [
    url,
    key,
    test.verifyModel && key.status === 'pass' ? await cloudModelStage(probes, test) : skipped('model'),
  ];
}

async function cloudModelStage(hosts: EndpointProbe[], { apiKey, model }: ConnectionTest) {
  if (!model) return verdict('model', NO_MODEL);
  const faults = await Promise.all(
    hosts.map(async ({ url }) => {
      const fault = await probeCloudModel({ apiUrl: url, apiKey, model });
      return fault && hosts.length > 1 ? `${url} — ${fault}` : fault;
    }),
  );
  return verdict('model', faults.find(Boolean));
}

/** Only looks at the lists: a request would load the model, which can take minutes. */
function localModelStage(model: string, hosts: { url: string; models?: string[] }[]): ConnectionStage {
  if (!model) return verdict('model', NO_MODEL);
  const lacking = hosts.find(({ models }) => !models?.includes(model));
  if (!lacking) return verdict('model');
  if (hosts.length > 1) return verdict('model', `${lacking.url} — "${model}" is not installed there.`);
  return verdict('model', `"${model}" is not installed. Available: ${lacking.models?.join(', ') || 'none'}`);
}

async function probeAll(
  raw: string,
  probe: (url: string) => Promise<EndpointProbe>,
): Promise<EndpointProbe[]> {
  const endpoints = parseEndpoints(raw);
  return endpoints.length > 0 ? Promise.all(endpoints.map(probe)) : [NO_ENDPOINT];
}

function resultOf(
  provider: 'ollama' | 'api',
  probes: EndpointProbe[],
  stages: ConnectionStage[],
): ConnectionTestResult {
  const result = { ok: stagesOk(stages), provider, stages };
  if (probes.length > 1) return { ...result, endpoints: probes };
  const { ok, models, error } = probes[0]!;
  return ok ? { ...result, models } : { ...result, error };
}

function stagesOk(stages: ConnectionStage[]): boolean {
  return stages.every(({ status }) => status !== 'fail');
}

function verdict(field: Field, fault?: string): ConnectionStage {
  return fault ? { field, status: 'fail', detail: fault } : { field, status: 'pass' };
}

function skipped(field: Field): ConnectionStage {
  return { field, status: 'skipped' };
}
