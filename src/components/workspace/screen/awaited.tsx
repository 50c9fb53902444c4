// Stands in for a few minutes, until the pieces of the grid are there.
import type { ComponentType } from 'react';

// biome-ignore lint/suspicious/noExplicitAny: goes away
const Nothing: ComponentType<any> = () => null;

export { Nothing as FileTable, Nothing as Lightbox, Nothing as PreviewPane };
