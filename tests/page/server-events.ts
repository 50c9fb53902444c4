import { vi } from 'vitest';

class FakeSource {
  onopen = () => {};
  onerror = () => {};
  onmessage = (_: { data: string }) => {};
  constructor() {
    connection = this;
  }
}

/** A page opens one for its life, so it stays the same through the tests of a file. */
let connection: FakeSource;

/** Stands in for the server's events until `vi.unstubAllGlobals()`. */
export function serveEvents() {
  vi.stubGlobal('EventSource', FakeSource);
  return {
    tell: (channel: string, payload: object) =>
      connection.onmessage({ data: JSON.stringify({ channel, payload }) }),
    connect: () => connection.onopen(),
    breakOff: () => connection.onerror(),
  };
}
