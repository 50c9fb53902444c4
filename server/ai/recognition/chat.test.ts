/*
 * Runs one chat turn from end to end against a local model server and an in-memory database. The
 * server keeps each request it gets, so the test can check both the reply that comes back and the
 * messages that went out. The attached picture is decoded again to see its format and size.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { startModelServer } from '../../../tests/stand-ins/models/model-server';
import { closeDatabase } from '../../services/storage/database';
import { chatWithAi } from './chat';

test('sends the earlier turns as text, and the picture with the new message only', async () => {
  const server = await startModelServer({ reply: 'Red.' });
  openMemoryDatabase();
  onTestFinished(server.close);
  onTestFinished(closeDatabase);
  // The width of 768 at the end shows that a size of 0 gives way to the fallback that chat.ts
  // passes.
  storeSettings({ ollamaUrl: server.url, aiImageSize: '0' });
  const photo = join(process.env.HOME!, 'red.png');
  await sharp({ create: { width: 1000, height: 500, channels: 3, background: 'red' } }).toFile(photo);

  // The opening answer has no question before it and is dropped; the last entry is cut, since the
  // first argument already carries the new message.
  const reply = await chatWithAi('Which colour?', photo, [
    { role: 'assistant', content: 'To a question that is left out by now' },
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: 'Hi' },
    { role: 'user', content: 'Which shape?' },
    { role: 'user', content: 'the new message, as the page keeps it' },
  ]);
  const [system, ...turns] = server.chats()[0]!.body.messages;
  expect([reply, system.role]).toEqual(['Red.', 'system']);
  expect(turns).toEqual([
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: 'Hi' },
    { role: 'user', content: 'Which shape?\n\nWhich colour?', images: [expect.any(String)] },
  ]);
  const sent = await sharp(Buffer.from(turns[2].images[0], 'base64')).metadata();
  expect([sent.format, sent.width]).toEqual(['jpeg', 768]);
});
