import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { endAll } from './endings';
import { type Finding, printFindings } from './findings';
import { describing } from './subjects/describing';
import { editing } from './subjects/editing';
import { importing } from './subjects/importing';
import { jobs } from './subjects/jobs';
import { listing } from './subjects/listing';
import { reporting } from './subjects/reporting';
import { scrolling } from './subjects/scrolling';
import { searching } from './subjects/searching';
import { sending } from './subjects/sending';
import { starting } from './subjects/starting';
import { thumbnails } from './subjects/thumbnails';
import { watching } from './subjects/watching';

/** Each gets an empty folder, which is removed after it. */
const SUBJECTS: Record<string, { title: string; measure(folder: string): Promise<Finding[]> }> = {
  listing: { title: 'A folder of 10,000 photos with status marks', measure: listing },
  thumbnails: { title: 'Thumbnails of 500 photos of 24 megapixels', measure: thumbnails },
  importing: { title: 'The first import of 2,000 photos', measure: importing },
  searching: { title: 'A word among 500,000 files', measure: searching },
  reporting: { title: 'The report of 400,000 submissions, rebuilt', measure: reporting },
  watching: { title: 'A watched tree of 100,000 files', measure: watching },
  jobs: { title: 'A job of 10,000 files whose runs end at once', measure: jobs },
  sending: { title: 'Sending over a line with a round trip of 50 ms', measure: sending },
  editing: { title: 'A title for 10,000 photos', measure: editing },
  describing: { title: '200 photos of 24 megapixels, by a model that answers at once', measure: describing },
  starting: { title: 'From "npm start" to the first listing', measure: starting },
  scrolling: { title: 'Scrolling through 10,000 photos with status marks', measure: scrolling },
};

/** Measures the main paths beside the tools that do only that one thing. It prints, and judges nothing. */
export async function bench(names: readonly string[]): Promise<void> {
  const unknown = names.filter((name) => !SUBJECTS[name]);
  if (unknown.length > 0) {
    console.error(`There is no "${unknown.join('", "')}". Choose from: ${Object.keys(SUBJECTS).join(', ')}`);
    process.exit(2);
  }
  // The library of whoever runs this stays untouched, and what browsers leave behind goes with the rest.
  const home = mkdtempSync(join(tmpdir(), 'corvalo-bench-'));
  Object.assign(process.env, { HOME: home, TMPDIR: home, CVO_NOMINATIM_URL: '', CVO_SECRET_STORAGE: 'off' });
  delete process.env.APPDATA;
  let brokenOff: Promise<never> | undefined;
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => {
      brokenOff ??= endAll()
        .then(() => remove(home))
        .finally(() => process.exit(1)) as Promise<never>;
    });
  }

  try {
    for (const [name, { title, measure }] of Object.entries(SUBJECTS)) {
      if (names.length > 0 && !names.includes(name)) continue;
      const folder = join(home, name);
      mkdirSync(folder);
      process.env.HOME = folder;
      printFindings(`${title} (${name})`, await measure(folder));
      await endAll();
      await remove(folder);
    }
  } finally {
    // What is measured fails when its programs end, which is no news then.
    await brokenOff;
    await endAll();
    await remove(home);
  }
}

/** A browser's last helpers may still write for a moment after it has gone. */
function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 10 });
}
