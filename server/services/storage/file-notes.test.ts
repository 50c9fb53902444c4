/*
 * Moves a file that a note names and checks that the note follows while a second note stays as it
 * was. The names strain the case folding, the wildcards and the JSON escaping of the search.
 */
import { expect, onTestFinished, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from './database';
import { listFileNotes, noteOfFiles, repointFileNotes } from './file-notes';

// The first two have letters whose lower case begins with an ASCII one.
test.each(['İzmir.jpg', '\u212a2.jpg', 'Kiki 100%_É.JPG', 'a"b\\c.jpg'])(
  'a note follows its file from %s',
  (name) => {
    openMemoryDatabase();
    onTestFinished(closeDatabase);
    noteOfFiles('adobe-submit', '1', { absPath: `/p/${name}` });
    noteOfFiles('adobe-submit', '2', { absPath: '/p/other.jpg' });
    // The spelling `repointFileNotes` asks for, without the outer quotes: `a"b\c.jpg` becomes
    // `a\"b\\c.jpg`.
    const inJson = JSON.stringify(name.toLowerCase()).slice(1, -1);
    repointFileNotes(inJson, (path) => (path === `/p/${name}` ? '/q/new.jpg' : undefined));
    const notes = new Map(listFileNotes('adobe-submit').map(({ id, note }) => [id, note]));
    expect([notes.get('1'), notes.get('2')]).toEqual([
      { absPath: '/q/new.jpg' },
      { absPath: '/p/other.jpg' },
    ]);
  },
);
