/* As much of the page as the functions that run inside it use. The server is compiled without the DOM's types. */

export interface PageElement {
  textContent: string | null;
  innerText: string;
  value: string;
  checked: boolean;
  files?: ArrayLike<{ name: string }>;
  click(): void;
  closest(selector: 'tr'): { cells: Iterable<PageElement> } | null;
}

export interface PageDocument {
  body: PageElement | null;
  readyState: string;
  querySelector(selector: string): PageElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
}
