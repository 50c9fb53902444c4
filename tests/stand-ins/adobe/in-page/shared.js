/* What the scripts of the portal's pages have in common. */

const parseContext = (text) => JSON.parse(decodeURIComponent(text));
/**
 * The page carries its context as URI-encoded JSON in a string, and this turns it into an object
 * once, when the module loads.
 */
export const context = parseContext(window.__react_context__);
// Only the page as it was served holds the token.
window.__react_context__ = { ...context, csrfToken: undefined };

export const { plays } = context;
export const find = (selector) => document.querySelector(selector);
export const control = (name, within = document) => within.querySelector(`[data-t="${name}"]`);

/** What the portal draws a moment after the click. */
export const drawn = () => new Promise((resolve) => setTimeout(resolve, 300));

/**
 * Returns the first element of the markup and drops anything after it. A template's content
 * belongs to a document of its own, hence the adoption into this one.
 */
export function make(html) {
  const template = document.createElement('template');
  template.innerHTML = html;
  return document.adoptNode(template.content.firstElementChild);
}

export function makeTile(file) {
  const tile = make(`<div class="upload-tile"><div role="option" title="Content tile" aria-selected="false">
    <img src="/thumbnails/220_F_${file.id}_x.jpg" alt=""></div></div>`);
  // Appended as a text node, so a name such as `a<b>.jpg` is shown as it is and not parsed as
  // markup.
  tile.firstElementChild.append(file.originalName);
  return tile;
}

export async function ask(method, path, body) {
  const headers = { 'X-Requested-With': 'XMLHttpRequest' };
  const isForm = body instanceof FormData;
  if (body) {
    // A token is good for one write, so each request with a body first fetches a page for a fresh
    // one. The fetch leaves out the script header, or the answer would be JSON without a token.
    const served = await (await fetch('/en/uploads/releases')).text();
    headers['csrf-token'] = parseContext(served.match(/__react_context__ = "(.*?)"/)[1]).csrfToken;
    // For a form the browser sets the type itself, since it must contain the boundary of the
    // parts.
    if (!isForm) headers['Content-Type'] = 'application/json';
  }
  const answer = await fetch(path, { method, headers, body: isForm ? body : JSON.stringify(body) });
  if (answer.status === 401) location.reload();
  return answer.json().catch(() => ({}));
}
