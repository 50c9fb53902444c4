/*
 * As much of a document as the functions handed to the page use. Those arrive there as text, and see nothing of
 * the module that they were written in.
 */

export interface DomParent {
  querySelector(selector: string): DomElement | null;
  querySelectorAll(selector: string): Iterable<DomElement>;
}

export interface DomElement extends DomParent {
  id: string;
  textContent: string;
  src: string;
  value: string;
  htmlFor: string;
  checked: boolean;
  disabled?: boolean;
  offsetParent: unknown;
  parentElement: DomElement | null;
  selectedOptions: ArrayLike<DomElement>;
  closest(selector: string): DomElement | null;
  getAttribute(name: string): string | null;
  click(): void;
  focus(): void;
  dispatchEvent(event: unknown): boolean;
}
