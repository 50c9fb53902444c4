/*
 * As much of a document as the functions handed to a page use: the server is compiled without the DOM's types. Those
 * functions arrive there as text, and see nothing of the module that they were written in.
 */

export interface DomParent {
  querySelector(selector: string): DomElement | null;
  querySelectorAll(selector: string): Iterable<DomElement>;
}

export interface DomDocument extends DomParent {
  title: string;
  readyState: string;
  documentElement: DomElement;
  body: DomElement | null;
}

/** Of any kind: it is the selector that promises a field, a picture or a row. */
export interface DomElement extends DomParent {
  nodeType: number;
  tagName: string;
  id: string;
  textContent: string;
  innerText: string;
  src: string;
  value: string;
  htmlFor: string;
  checked: boolean;
  disabled: boolean;
  files?: ArrayLike<{ name: string }>;
  offsetParent: unknown;
  parentElement: DomElement | null;
  childElementCount: number;
  selectedOptions: ArrayLike<DomElement>;
  cells: Iterable<DomElement>;
  matches(selector: string): boolean;
  closest(selector: string): DomElement | null;
  contains(other: DomElement | null): boolean;
  checkVisibility(options: object): boolean;
  getAttribute(name: string): string | null;
  click(): void;
  focus(): void;
  dispatchEvent(event: unknown): boolean;
}
