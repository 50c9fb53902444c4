import { expect, it, vi } from 'vitest';
import { parseUploadBody } from './validation';

/** It takes the paths of other systems, too. */
vi.mock('node:path', async (original) => {
  const path = await original<typeof import('node:path')>();
  return { ...path, basename: path.win32.basename };
});

it.each(['a\\b.jpg', '..\\b.jpg', 'D:b.jpg'])(
  'on Windows %s is a path, and no file of the folder',
  (name) => {
    expect(parseUploadBody({ folder: '/shoot', files: ['a.jpg', name], remoteDir: '/' })).toMatchObject({
      ok: false,
      field: 'files',
    });
  },
);
