/** A click that ends the marking of a text is not meant for the row that holds it. */
export function hasTextSelection(): boolean {
  return Boolean(window.getSelection()?.toString());
}
