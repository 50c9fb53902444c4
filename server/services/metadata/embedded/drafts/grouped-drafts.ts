import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { draftIn } from '../../../../lib/drafts';
import { getExifTool } from '../../../media/exiftool-client';
import type { FileTexts } from '../text-tags';
import {
  completeDraft,
  type DraftPlan,
  planDraft,
  type TextDraft,
  writeArgs,
  writeTags,
} from './text-drafts';

export interface TextWish {
  filePath: string;
  texts: FileTexts;
}

/**
 * Drafts of many files. Those that get the same texts are written by one command, for which ExifTool needs half of the
 * time. Each file fails by itself.
 */
export function makeTextDrafts(wishes: readonly TextWish[]): Promise<TextDraft>[] {
  const plans = wishes.map(({ filePath, texts }) => planDraft(filePath, texts));
  const groups = groupPlans(plans);
  return plans.map(async (planning) => {
    const plan = await planning;
    const group = (await groups).get(plan)!;
    const draft = group.draftOf(plan);
    return completeDraft(plan, draft, async () => {
      if (await group.written) return;
      // One of them may have failed. Alone, each tells why.
      await rm(draft, { force: true });
      await writeTags(plan, draft);
    });
  });
}

interface Group {
  draftOf(plan: DraftPlan): string;
  /** Whether all of it has been written. */
  written: Promise<boolean>;
}

/** A command has a time limit, and with large files there is little to be saved. */
const LARGE_BYTES = 4 * 1024 * 1024;

async function groupPlans(planning: readonly Promise<DraftPlan>[]): Promise<Map<DraftPlan, Group>> {
  const alike = new Map<string, DraftPlan[]>();
  for (const planned of await Promise.allSettled(planning)) {
    if (planned.status === 'rejected') continue;
    const { place, original, tags, before } = planned.value;
    const key = JSON.stringify([tags, before.latinTags, original.size > LARGE_BYTES && place]);
    alike.set(key, [...(alike.get(key) ?? []), planned.value]);
  }
  const groups = [...alike.values()].flatMap((plans) => {
    const prefix = basename(draftIn('', '.'));
    const draftOf = ({ place }: DraftPlan) => join(dirname(place), prefix + basename(place));
    const group: Group = { draftOf, written: writeTogether(plans, prefix) };
    return plans.map((plan) => [plan, group] as const);
  });
  return new Map(groups);
}

async function writeTogether(plans: readonly DraftPlan[], prefix: string): Promise<boolean> {
  const [first, ...others] = plans as [DraftPlan, ...DraftPlan[]];
  if (others.length === 0) return false;
  const args = [
    ...writeArgs(`${prefix}%f%E`, first.tags, first.before.latinTags),
    ...others.map(({ place }) => place),
  ];
  const { created } = await getExifTool()
    .write(first.place, first.tags, args)
    .catch(() => ({ created: 0 }));
  return created === plans.length;
}
