/* The harness of every portal stand-in: a small HTTPS server that the real Chrome visits under the real names. */
import { once } from 'node:events';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { standInCertificate } from './certificate';
import { type PortalReply, USER_PATH } from './portal-replies';

export interface PortalVisit {
  method: string;
  host: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  cookies: Record<string, string>;
  /** The texts of a form of either encoding. */
  fields: Record<string, string>;
  files: { field: string; name: string; bytes: Buffer }[];
  body: Buffer;
}

/** `target` is the element's id with "#", else its name, else its text. */
export type JournalEntry =
  | ({ kind: 'request' } & PortalVisit)
  | { kind: 'click'; target: string }
  | { kind: 'typed'; target: string; value: string }
  | { kind: 'file'; target: string; name: string; size: number };

/** In place of a route's own answer: another one, none for ever, or a cut connection. */
export interface Fault {
  reply: PortalReply | 'hang' | 'drop';
  /** How many requests are answered properly first. */
  after?: number;
  /** Always, unless given. */
  times?: number;
}

export interface PortalPlan<State> {
  /** Names, or patterns with "*". */
  hosts: string[];
  state(): State;
  /** By "GET /path", where "*" stands for any text. The first that fits answers; without one it is 404. */
  routes: Record<string, (visit: PortalVisit, state: State) => PortalReply | Promise<PortalReply>>;
}

/** For requests that do not say who asks. Some websites refuse them, too. */
const NAMELESS: PortalReply = { status: 403, body: 'Who are you?' };

export async function startPortal<State>(plan: PortalPlan<State>) {
  const { key, cert } = await standInCertificate();
  const server = createServer({ key, cert }, (req, res) => {
    serve(req, res).catch((error: Error) => {
      if (!res.headersSent) res.writeHead(500);
      res.end(`The stand-in failed: ${error.stack}`);
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;

  /** The open pages, newest last, and what the user is to do as soon as there is one. */
  const pages: ServerResponse[] = [];
  const deeds: object[] = [];
  const act = (...more: object[]) => {
    deeds.push(...more);
    const page = pages.at(-1);
    if (page) for (const deed of deeds.splice(0)) page.write(`data: ${JSON.stringify(deed)}\n\n`);
  };

  const portal = {
    /** For `resolverRules`. */
    ports: Object.fromEntries(plan.hosts.map((host) => [host, port])),
    state: plan.state(),
    /** By the name of the route. */
    faults: {} as Record<string, Fault>,
    journal: [] as JournalEntry[],
    /** The requests so far that fit a name like those of the routes. */
    requests: (route = '*'): PortalVisit[] =>
      portal.journal.filter((entry) => entry.kind === 'request').filter((visit) => fits(route, visit)),
    /** The person at the window, on the newest page that was made with `page`. */
    user: {
      click: (selector: string) => act({ selector }),
      type: (selector: string, value: string) => act({ selector, value }),
    },
    reset() {
      Object.assign(portal, { state: plan.state(), faults: {}, journal: [] });
      deeds.length = 0;
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };

  async function serve(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const visit = await readVisit(req);
    if (visit.path === USER_PATH && visit.method === 'POST') {
      portal.journal.push(JSON.parse(visit.body.toString()));
      return void res.end();
    }
    if (visit.path === USER_PATH) {
      res.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
      res.once('close', () => pages.splice(pages.indexOf(res), 1));
      pages.push(res);
      return act();
    }

    // The very object that the route gets, which may so let go of a large body.
    portal.journal.push(Object.assign(visit, { kind: 'request' as const }));
    const [name = '', route] = Object.entries(plan.routes).find(([known]) => fits(known, visit)) ?? [];
    const reply = visit.headers['user-agent']
      ? (strike(portal.faults[name]) ?? (await route?.(visit, portal.state)) ?? { status: 404 })
      : NAMELESS;
    if (reply === 'hang') return;
    if (reply === 'drop' || reply.isCut) req.socket.destroy();
    else res.writeHead(reply.status ?? 200, reply.headers).end(reply.body);
  }

  return portal;
}

/** Counts a request against the fault, and gives the fault's reply when it is due. */
function strike(fault: Fault | undefined): Fault['reply'] | undefined {
  if (!fault || fault.times === 0) return undefined;
  if (fault.after) {
    fault.after--;
    return undefined;
  }
  if (fault.times) fault.times--;
  return fault.reply;
}

function fits(route: string, { method, path }: PortalVisit): boolean {
  const pattern = route.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*');
  return new RegExp(`^${pattern}$`).test(`${method} ${path}`);
}

async function readVisit(req: IncomingMessage): Promise<PortalVisit> {
  const { method = 'GET', headers } = req;
  const url = new URL(`https://${headers.host}${req.url}`);
  const cookies = [...(headers.cookie ?? '').matchAll(/([^=; ]+)=([^;]*)/g)].map(([, ...pair]) => pair);
  const visit: PortalVisit = {
    method,
    host: url.hostname,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers,
    cookies: Object.fromEntries(cookies),
    fields: {},
    files: [],
    body: await buffer(req),
  };
  const type = headers['content-type'] ?? '';
  if (!/urlencoded|form-data/.test(type)) return visit;
  const form = await new Response(visit.body, { headers: { 'content-type': type } }).formData();
  for (const [field, value] of form) {
    if (typeof value === 'string') visit.fields[field] = value;
    else visit.files.push({ field, name: value.name, bytes: Buffer.from(await value.arrayBuffer()) });
  }
  return visit;
}
