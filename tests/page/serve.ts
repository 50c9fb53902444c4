import { vi } from 'vitest';

type Body = Record<string, unknown>;

/** Anything but a `Response` is sent as JSON. A route that throws is a server that cannot be reached. */
export type Route = (
  body: Body,
  url: URL,
  init: RequestInit,
) => Response | object | Promise<Response | object>;

/**
 * Stands in for the server until `vi.unstubAllGlobals()`. Routes go by method and path, "GET /api/folders";
 * "*" takes all others, which are not found without it. Returns the growing list of what was asked.
 */
export function serve(routes: Record<string, Route>): string[] {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    const url = new URL(address, 'http://localhost');
    const name = `${init.method ?? 'GET'} ${url.pathname}`;
    asked.push(name);
    const route = routes[name] ?? routes['*'];
    const answer = await route?.(JSON.parse(String(init.body ?? '{}')), url, init);
    return answer instanceof Response ? answer : Response.json(answer ?? {}, { status: answer ? 200 : 404 });
  });
  return asked;
}

export const refuse = (status: number, error: unknown) => Response.json({ error }, { status });

/** An answer that stays open. */
export function eventStream() {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const writer = writable.getWriter();
  const send = (frame: object) =>
    void writer.write(new TextEncoder().encode(`data: ${JSON.stringify(frame)}\n\n`)).catch(() => {});
  const breakOff = () => void writer.abort(new TypeError('network error'));
  return { response: new Response(readable), send, breakOff };
}
