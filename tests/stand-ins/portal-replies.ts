/* What the routes of a portal stand-in answer with. */
import { readFileSync } from 'node:fs';

export interface PortalReply {
  status?: number;
  headers?: Record<string, string | string[]>;
  body?: string | Buffer;
  /** The connection is reset in place of an answer. */
  isCut?: boolean;
}

/** Where a page tells what is done on it, and hears what the user is to do. */
export const USER_PATH = '/__stand-in/user';

// Told synchronously, so that the journal has the true order and a click that leaves the page is not lost.
const WITNESS = `<script>{
  const tell = (element, entry) => {
    const target = element.id ? '#' + element.id : element.name || element.textContent.trim();
    const request = new XMLHttpRequest();
    request.open('POST', '${USER_PATH}', false);
    request.send(JSON.stringify({ ...entry, target }));
  };
  addEventListener('click', ({ target }) => tell(target.closest('button, a') ?? target, { kind: 'click' }), true);
  addEventListener('change', ({ target }) => {
    if (!target.files) tell(target, { kind: 'typed', value: target.value });
    for (const { name, size } of target.files ?? []) tell(target, { kind: 'file', name, size });
  }, true);
  addEventListener('DOMContentLoaded', () => {
    const deeds = new EventSource('${USER_PATH}');
    addEventListener('pagehide', () => deeds.close());
    deeds.onmessage = ({ data }) => {
      const { selector, value } = JSON.parse(data);
      const element = document.querySelector(selector);
      if (value === undefined) return element.click();
      element.value = value;
      for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
    };
  });
}</script>`;

/** A page of the portal. Its clicks, typed texts and chosen files go into the journal. */
export function page(html: string, status = 200): PortalReply {
  const body = `<!doctype html><link rel="icon" href="data:,">${WITNESS}${html}`;
  return { status, headers: { 'content-type': 'text/html; charset=utf-8' }, body };
}

export function json(value: unknown, status = 200): PortalReply {
  return { status, headers: { 'content-type': 'application/json' }, body: JSON.stringify(value) };
}

/** A script of a page, by its path below this folder. The way through the root holds for the bundle in dist too. */
export function script(path: string): PortalReply {
  const body = readFileSync(new URL(`../../tests/stand-ins/${path}`, import.meta.url));
  return { headers: { 'content-type': 'text/javascript' }, body };
}

export function redirect(location: string, ...setCookies: string[]): PortalReply {
  return { status: 302, headers: { location, 'set-cookie': setCookies } };
}

/** A user who sends a form once a field is filled. A pause in the typing says nothing on a busy machine. */
export function sendWhenTyped(field: string, text: string, button: string): string {
  return `<script>{
    const watch = setInterval(() => {
      if (document.querySelector('[name="${field}"]').value !== ${JSON.stringify(text)}) return;
      clearInterval(watch);
      document.querySelector('${button}').click();
    }, 700);
  }</script>`;
}
