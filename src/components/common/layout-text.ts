/** The key of a text that tells the way to something, which is another one on the phone. */
export function keyInLayout<Key extends string>(key: Key): Key | `${Key}OnPhone` {
  return document.documentElement.classList.contains('touch') ? `${key}OnPhone` : key;
}
