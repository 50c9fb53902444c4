import type { Migration } from '../migrate';
import { steps001 } from './steps-001';
import { steps021 } from './steps-021';
import { steps041 } from './steps-041';
import { steps061 } from './steps-061';

/**
 * Every step of the schema. A new one joins the last list. Version 28 never existed. One that builds `image_metadata`
 * anew must copy the `rowid` too: it is the number by which pages know a photo.
 */
export const allMigrations: readonly Migration[] = [...steps001, ...steps021, ...steps041, ...steps061];
