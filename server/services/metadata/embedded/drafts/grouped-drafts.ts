import { basename, dirname, join } from 'node:path';
import { draftIn } from '../../../../lib/drafts';
import { getExifTool } from '../../../media/exiftool-client';
import {
  completeDraft,
  type DraftPlan,
  makeDraft,
  planDraft,
  type TextDraft,
  type TextWish,
  writeArgs,
} from './text-drafts';

/**
 * Drafts of many files. Those that get the same texts are written by one command, for which ExifTool needs half of the
 * time. Each file fails by itself.
 */
export function makeTextDrafts(wishes: readonly TextWish[]): Promise<TextDraft>[] {
  const plans = wishes.map(planDraft);
  const groups = groupPlans(plans);
  return plans.map(async (planning) => {
    const plan = await planning;
    const group = (await groups).get(plan);
    if (!group) return makeDraft(plan);
    // One of them may have failed, or the names are too long or lead to the same file. Alone, each tells why.
    return completeDraft(plan, group.draftOf(plan), () => group.written).catch(() => makeDraft(plan));
  });
}

interface Group {
  draftOf(plan: DraftPlan): string;
  /** Fails when one of its files does. */
  written: Promise<unknown>;
}

/** A command has a time limit, and with large files there is little to be saved. */
const LARGE_BYTES = 4 * 1024 * 1024;

/** Those that are left out have nothing in common with others. */
async function groupPlans(planning: readonly Promise<DraftPlan>[]): Promise<Map<DraftPlan, Group>> {
  const alike = new Map<string, DraftPlan[]>();
  for (const planned of await Promise.allSettled(planning)) {
    if (planned.status === 'rejected' || planned.value.original.size > LARGE_BYTES) continue;
    const { tags, before } = planned.value;
    const key = JSON.stringify([tags, before.latinTags]);
    alike.set(key, [...(alike.get(key) ?? []), planned.value]);
  }
  const groups = [...alike.values()].flatMap((plans) => {
    if (plans.length === 1) return [];
    const prefix = basename(draftIn('', '.'));
    const draftOf = ({ place }: DraftPlan) => join(dirname(place), prefix + basename(place));
    const group: Group = { draftOf, written: writeTogether(plans, prefix) };
    return plans.map((plan) => [plan, group] as const);
  });
  return new Map(groups);
}

function writeTogether([first, ...others]: readonly DraftPlan[], prefix: string): Promise<unknown> {
  const { place, tags, before } = first!;
  const args = [...writeArgs(`${prefix}%f%E`, tags, before.latinTags), ...others.map((plan) => plan.place)];
  return getExifTool().write(place, tags, args);
}
