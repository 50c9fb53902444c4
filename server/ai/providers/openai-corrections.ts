/* Endpoints differ in the parameters they take. They say so by refusing one, and are not asked that way again. */
import { baseUrl } from '../../../common/ai/endpoints';
import { isRecord, parseJson, textOf } from '../../../common/json';

export type BodyExtras = Record<string, unknown>;

/**
 * By the name of the parameter, with the value where another one may be taken. They are made in this order, whichever
 * was refused first: what one brings in, a later one mends.
 */
const CORRECTIONS = new Map<string, (extras: BodyExtras) => BodyExtras>([
  // Never dropped: some endpoints have a small cap of their own, and thinking counts inside it. At OpenAI only models
  // that think refuse it, and a photo needs none of that: it is slow, costs money and may use up the whole cap.
  [
    'max_tokens',
    ({ max_tokens, ...rest }) => ({ ...rest, max_completion_tokens: max_tokens, reasoning_effort: 'none' }),
  ],
  // Some models cannot do without, and some know no such wish.
  ['reasoning_effort=none', (extras) => ({ ...extras, reasoning_effort: 'low' })],
  ['reasoning_effort', ({ reasoning_effort: _, ...rest }) => rest],
  // Such an endpoint takes only its own default, and does not say which that is.
  ['temperature', ({ temperature: _, ...rest }) => rest],
]);

const MAX_LEARNED_ENTRIES = 64;

/** By endpoint and model; the pair that taught longest ago comes first. */
const learned = new Map<string, string[]>();

/** The answer of an endpoint that refuses. Google wraps it in a list. */
export function refusalIn(body: string): Record<string, unknown> | undefined {
  const answer = parseJson(body);
  const refusal: unknown = Array.isArray(answer) ? answer[0] : answer;
  return isRecord(refusal) ? refusal : undefined;
}

/**
 * Which of the parameters sent is refused, as the corrections call it, if something can be done about it. Some endpoints
 * name it only in their words, which differ, and of a wish to think less some say only that there is no such thinking.
 */
export function refusedParam(body: string, extras: BodyExtras): string | undefined {
  const answer = refusalIn(body);
  // Mistral has no such member: its words stand in the answer itself.
  const error = answer?.error ?? answer;
  const { param: member, message } = isRecord(error) ? error : {};
  const named = textOf(member);
  const words = (named || String(message)).split(/\W+/);
  const speaksOfThoughts = /reasoning|thinking/i.test(named || body);
  const param =
    [...CORRECTIONS.keys()].find((name) => name in extras && words.includes(name)) ??
    (speaksOfThoughts && 'reasoning_effort' in extras ? 'reasoning_effort' : undefined);
  const withValue = param && `${param}=${extras[param]}`;
  return withValue && CORRECTIONS.has(withValue) ? withValue : param;
}

/** Makes those that the endpoint has taught, and those for what it has `refused` just now. */
export function applyCorrections(
  extras: BodyExtras,
  apiUrl: string,
  model: string,
  refused: readonly string[] = [],
): BodyExtras {
  const params = [...(learned.get(keyOf(apiUrl, model)) ?? []), ...refused];
  return [...CORRECTIONS].reduce(
    (body, [param, correct]) =>
      params.includes(param) && param.split('=')[0]! in body ? correct(body) : body,
    extras,
  );
}

export function rememberCorrections(apiUrl: string, model: string, params: readonly string[]): void {
  if (params.length === 0) return;
  const key = keyOf(apiUrl, model);
  const all = new Set([...(learned.get(key) ?? []), ...params]);
  learned.delete(key);
  learned.set(key, [...all]);
  if (learned.size > MAX_LEARNED_ENTRIES) learned.delete(learned.keys().next().value!);
}

export function keyOf(apiUrl: string, model: string): string {
  return `${baseUrl(apiUrl)}\0${model}`;
}
