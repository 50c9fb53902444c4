/** A file name as the agencies accept it: letters, digits, "_" and "-", and an extension in lower case. */
export function sanitizeFilename(name: string): string {
  const { base, extension } = splitExtension(name);
  const safe = base
    .replace(/\s/g, '_')
    .replace(/[^\w-]/g, '')
    .replace(/_+/g, '_');
  return (safe || 'unnamed') + extension.toLowerCase();
}

/** The extension begins with the last dot. A dot that starts the name begins none. */
export function splitExtension(name: string): { base: string; extension: string } {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? { base: name.slice(0, dot), extension: name.slice(dot) } : { base: name, extension: '' };
}
