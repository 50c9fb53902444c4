import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface ReceivedRequest {
  path: string;
  headers: IncomingHttpHeaders;
  text: string;
}

export interface StandInAnswer {
  status?: number;
  /** Anything but a text is sent as JSON. */
  body?: unknown;
}

/** A small web service on this computer in place of one outside. `answer` may be changed between requests. */
export async function startStandIn(
  answer: (request: ReceivedRequest) => StandInAnswer | Promise<StandInAnswer>,
) {
  const requests: ReceivedRequest[] = [];
  const server = createServer(async (req, res) => {
    const chunks: Buffer[] = [];
    for await (const chunk of req) chunks.push(chunk as Buffer);
    const request = { path: req.url ?? '', headers: req.headers, text: Buffer.concat(chunks).toString() };
    requests.push(request);
    const { status = 200, body = '' } = await standIn.answer(request);
    res.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const standIn = {
    answer,
    requests,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return standIn;
}
