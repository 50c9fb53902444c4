import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { keywordChange } from '../../../../common/library/keyword-changes';
import type { MetadataEdit } from '../../../../common/library/records';
import { toWritableMetadata, type WritableMetadata } from '../../../../common/library/writable-metadata';
import type { FolderMove } from '../../../../common/releases/documents';
import { afterFolderMove, onFolderMove } from '../../../lib/releases/folder-moves';
import { addKeywords } from '../../../processing/edits/keywords';
import { EMPTY_METADATA, type MergedMetadata, MIXED } from './merge-metadata';

type Field = keyof WritableMetadata;
type Edits = Partial<WritableMetadata>;

const EMPTY_FIELDS = toWritableMetadata(EMPTY_METADATA);
const FIELDS = Object.keys(EMPTY_FIELDS) as Field[];
const RELEASES = ['adobeReleaseTitles', 'shutterReleases', 'gettyReleaseDocs'] as const;

interface Form {
  edits: Edits;
  /** Stands in the keyword entry and was not added yet. */
  typedKeyword: string;
  /** What all files had when the user began to edit them; null when they differed. */
  keywordsBefore: string[] | null;
}

/**
 * The edits of several files, until they are saved together. A field that was edited shows what the user made of
 * it, whatever the files' records become meanwhile; so a save sends what is seen.
 */
export function useEditForm(read: MergedMetadata, areSomeMissing: boolean) {
  // Somebody else may add a keyword to one of the files meanwhile. What all of them had is still what is edited here.
  const [onceShared, setOnceShared] = useState<string[]>();
  const isOfAll = read !== EMPTY_METADATA && !areSomeMissing;
  if (isOfAll && read.keywords !== MIXED && read.keywords !== onceShared) setOnceShared(read.keywords);
  const merged = read.keywords === MIXED && onceShared ? { ...read, keywords: onceShared } : read;
  const [form, setForm] = useState<Form>({ edits: {}, typedKeyword: '', keywordsBefore: null });
  // A save takes a while, and what is left to do is decided by what stands in the fields when it ends.
  const latest = useRef(form);
  const sent = useRef<Edits>({});
  const change = (changes: Partial<Form>) => {
    latest.current = { ...latest.current, ...changes };
    setForm(latest.current);
  };
  const followMove = useEffectEvent((move: FolderMove) =>
    change({ edits: afterFolderMove(latest.current.edits, move) }),
  );
  useEffect(() => onFolderMove((move) => followMove(move)), []);

  const shared = FIELDS.filter((field) => merged[field] !== MIXED);
  const stored: WritableMetadata = {
    ...EMPTY_FIELDS,
    ...Object.fromEntries(shared.map((field) => [field, merged[field]])),
  };
  const unsavedOf = ({ edits, typedKeyword }: Form): Edits => {
    const keywords = edits.keywords ?? stored.keywords;
    const withTyped = addKeywords(keywords, typedKeyword);
    return withTyped === keywords ? edits : { ...edits, keywords: withTyped };
  };

  const sharedKeywords = merged.keywords === MIXED ? null : merged.keywords;
  const beforeOf = ({ edits, keywordsBefore }: Form) => (edits.keywords ? keywordsBefore : sharedKeywords);

  /** Who takes back the text or the list that was put over different ones leaves the files their own. */
  const isTakenBack = ([field, value]: [string, unknown]) =>
    String(value).trim() === '' &&
    (field === 'keywords' ? !beforeOf(latest.current) : merged[field as Field] === MIXED);
  const withChanges = (changes: Edits): Edits => {
    const others = Object.entries(latest.current.edits).filter(([field]) => !(field in changes));
    const changed = Object.entries(changes).filter((change) => !isTakenBack(change));
    return Object.fromEntries([...others, ...changed]);
  };

  const unsaved = unsavedOf(form);
  return {
    values: { ...stored, ...form.edits },
    /** Fields on which the files differ and that were not edited. */
    mixed: new Set<string>(FIELDS.filter((field) => merged[field] === MIXED && !(field in form.edits))),
    typedKeyword: form.typedKeyword,
    unsaved,
    /** The files' own keywords differ, and a save would drop them. */
    replacesKeywords: 'keywords' in unsaved && !beforeOf(form),
    /** The same of their releases. */
    replacesReleases: RELEASES.some((field) => field in unsaved && merged[field] === MIXED),
    edit: (changes: Edits) =>
      change({
        edits: withChanges(changes),
        keywordsBefore: beforeOf(latest.current),
      }),
    typeKeyword: (typedKeyword: string) => change({ typedKeyword }),
    /** What a save sends. */
    take(): MetadataEdit {
      const edits = unsavedOf(latest.current);
      const keywordsBefore = beforeOf(latest.current);
      sent.current = edits;
      change({ edits, typedKeyword: '', keywordsBefore });
      const { title, description, keywords, ...others } = edits;
      return {
        ...others,
        ...(keywords &&
          (keywordsBefore ? { keywordChange: keywordChange([keywordsBefore], keywords) } : { keywords })),
        ...(title !== undefined && { title: title.trim() }),
        ...(description !== undefined && { description: description.trim() }),
      };
    },
    /** Forgets what was saved, and tells whether nothing was edited since. */
    settle(): boolean {
      const { edits, typedKeyword, keywordsBefore } = latest.current;
      // What was taken back meanwhile was written all the same, and is still to go.
      const emptied = Object.keys(sent.current).map((field) => [field, EMPTY_FIELDS[field as Field]]);
      const since = Object.entries({ ...Object.fromEntries(emptied), ...edits }).filter(
        ([field, value]) => value !== sent.current[field as Field],
      );
      change({ edits: Object.fromEntries(since), keywordsBefore: sent.current.keywords ?? keywordsBefore });
      if (sent.current.keywords) setOnceShared(sent.current.keywords);
      return since.length === 0 && typedKeyword.trim() === '';
    },
  };
}
