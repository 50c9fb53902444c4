/** As much of an element as the functions that run in the page touch. The server is compiled without the DOM. */
export interface PageElement {
  nodeType: number;
  tagName: string;
  textContent: string | null;
  value?: string;
  disabled?: boolean;
  offsetParent: unknown;
  getAttribute(name: string): string | null;
  matches(selector: string): boolean;
  closest(selector: string): PageElement | null;
  querySelector(selector: string): PageElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
  dispatchEvent(event: unknown): boolean;
  click(): void;
}

export interface PageDocument extends Pick<PageElement, 'querySelector' | 'querySelectorAll'> {
  documentElement: PageElement;
}
