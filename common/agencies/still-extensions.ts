/** The pictures that agencies take, in lower case. The library shows more: .webp, .bmp and raw files. */
export const SUPPORTED_EXTENSIONS: ReadonlySet<string> = new Set(['.jpg', '.jpeg', '.png', '.tiff', '.tif']);
