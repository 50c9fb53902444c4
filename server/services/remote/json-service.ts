import { parseRecord } from '../../../common/json';
import { type HttpRequest, httpRequest } from '../../lib/http-client';

export interface JsonAnswer {
  status: number;
  ok: boolean;
  text: string;
  /** Only when the text is a JSON object. */
  body?: Record<string, unknown>;
}

/** Asks a service and reads its whole answer. Rejects only when none arrives. */
export async function askJsonService(
  url: string,
  options: HttpRequest,
  request = httpRequest,
): Promise<JsonAnswer> {
  const answer = await request(url, options);
  const text = await answer.text();
  return { status: answer.status, ok: answer.ok, text, body: parseRecord(text) };
}
