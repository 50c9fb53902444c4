/* The cards of a batch page, read in one way for every step. */
import type { Page } from 'puppeteer-core';
import type { DomParent } from '../../../browser/page-dom';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { CARD_FILE_NAME_SEL, CARD_ID_PREFIX, CARD_MARKERS, CARD_SEL } from '../selectors';
import { type BatchPage, isAtBatch, type RunBatch } from './steps';

type Marker = keyof typeof CARD_MARKERS;

/** "other": caught between two renders. */
export type CardClass = Marker | 'other';
export type CardCounts = Record<CardClass | 'total', number>;

export interface Tile {
  /** Its place on the page. */
  index: number;
  /** Empty while the portal shows none. */
  name: string;
  /** From the markup, and as it is shown. Null without that element. */
  id: { marked: string; shown: string } | null;
  /** Of its innermost elements. */
  texts: string[];
  /** By rank. */
  markers: Marker[];
  selected: boolean;
}

/** A file as the portal shows it. */
export interface TileInfo {
  filename: string;
  id: string;
}

declare const document: DomParent;
declare const MouseEvent: new (type: string, init: object) => unknown;

const HOOKS = { card: CARD_SEL, name: CARD_FILE_NAME_SEL, idPrefix: CARD_ID_PREFIX, markers: CARD_MARKERS };

/** None while the user looks at another batch, where files of the same names may lie. */
export async function readTiles(batch: BatchPage): Promise<Tile[]> {
  const tiles = await batch.page.evaluate(tilesInPage, HOOKS);
  return isAtBatch(batch) ? tiles : [];
}

/**
 * Without what the user has uploaded into the batch by hand. Getty may change our names or show them late, so that is
 * known only where it shows each of them.
 */
export function ownAmong<Key extends string, Item extends { [key in Key]?: string | null }>(
  { fileNames, entries }: RunBatch,
  items: readonly Item[],
  nameKey: Key,
): readonly Item[] {
  const keyOf = (item: Item) => sameNameKey(item[nameKey] ?? '');
  const shown = new Set(items.map(keyOf));
  if (!entries.every(({ file }) => shown.has(sameNameKey(file)))) return items;
  const names = new Set(fileNames.map(sameNameKey));
  return items.filter((item) => names.has(keyOf(item)));
}

/** One at a time: the portal draws the grid anew after each. Whether it took must be read afterwards. */
export function toggleTiles(page: Page, tiles: readonly Tile[]): Promise<void> {
  const places = tiles.map(({ index }) => index);
  return page.evaluate(toggleInPage, CARD_SEL, places);
}

export function classOf(tile: Pick<Tile, 'markers'>): CardClass {
  return tile.markers[0] ?? 'other';
}

export function isInReview(tile: Tile): boolean {
  return tile.markers.includes('review');
}

export function namesOf(tiles: readonly Tile[]): string[] {
  return tiles.map(({ name }) => name).filter(Boolean);
}

export async function classifyCards(batch: BatchPage): Promise<CardCounts> {
  const tiles = await readTiles(batch);
  const counts = { total: tiles.length, ghost: 0, invalid: 0, ready: 0, review: 0, incomplete: 0, other: 0 };
  for (const tile of tiles) counts[classOf(tile)]++;
  return counts;
}

export async function scrapeIncompleteFilenames(batch: BatchPage): Promise<string[]> {
  const tiles = await readTiles(batch).catch(() => []);
  return namesOf(tiles.filter((tile) => classOf(tile) === 'incomplete'));
}

/** Names by the number on each card. Empty when the page cannot be read. */
export async function scrapeContributionNames(batch: BatchPage): Promise<Map<string, string>> {
  const tiles = await readTiles(batch).catch(() => []);
  return new Map(tiles.flatMap(({ id, name }) => (id?.marked && name ? [[id.marked, name] as const] : [])));
}

function tilesInPage(hooks: typeof HOOKS): Tile[] {
  return [...document.querySelectorAll(hooks.card)].map((card, index) => {
    const id = card.querySelector(`[data-cy^="${hooks.idPrefix}"]`);
    return {
      index,
      name: card.querySelector(hooks.name)?.textContent.trim() ?? '',
      id: id && {
        marked: (id.getAttribute('data-cy') ?? '').slice(hooks.idPrefix.length),
        shown: id.textContent.trim(),
      },
      texts: [...card.querySelectorAll('*')]
        .filter((element) => element.childElementCount === 0)
        .map((element) => element.textContent.trim()),
      markers: (Object.keys(hooks.markers) as Marker[]).filter((key) =>
        card.querySelector(hooks.markers[key]),
      ),
      selected: card.getAttribute('data-cy-selected') === 'true',
    };
  });
}

async function toggleInPage(card: string, places: number[]): Promise<void> {
  for (const place of places) {
    const click = new MouseEvent('click', { bubbles: true, ctrlKey: true, metaKey: true });
    [...document.querySelectorAll(card)][place]?.dispatchEvent(click);
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}
