import { afterEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { adobeStoreRead, setFileIds, setStatus } from '../../../services/status-controller';
import { closeDatabase } from '../../../services/storage/database';
import { keepFromLinking, linkRejectedMappings } from './rejected-linker';

afterEach(closeDatabase);

test('links a new id to the one submitted file of exactly its name', () => {
  openMemoryDatabase();
  const paths = ['D:\\shoot\\a.jpg', '/p/b.jpg', '/p/twin.jpg', '/q/twin.jpg', '/p/known.jpg', '/p/case.jpg'];
  setStatus('adobe', paths, 'submitted');
  setFileIds('adobe', [{ filePath: '/p/known.jpg', fileId: '4' }]);
  const listed = ['1 a.jpg', '1 b.jpg', '2 twin.jpg', '3 CASE.jpg', '4 b.jpg'].map((entry) =>
    entry.split(' '),
  );

  linkRejectedMappings(listed.map(([fileId = '', originalName = '']) => ({ fileId, originalName })));

  expect(['1', '2', '3', '4'].map((id) => adobeStoreRead.findByFileId(id))).toEqual([
    expect.stringMatching(/shoot.a\.jpg$/),
    null,
    null,
    '/p/known.jpg',
  ]);
});

test('a photo that was accepted at the second try is not tied to its rejection', () => {
  openMemoryDatabase();
  setStatus('adobe', ['/p/on-sale.jpg'], 'submitted');
  keepFromLinking([{ originalName: 'on-sale.jpg' }]);
  linkRejectedMappings([{ fileId: '1', originalName: 'on-sale.jpg' }]);
  expect(adobeStoreRead.findByFileId('1')).toBeNull();
});

test('an old rejection does not take over a file that was sent again', () => {
  openMemoryDatabase();
  const path = '/p/DSC_0001.jpg';
  setStatus('adobe', [path], 'submitted');
  setFileIds('adobe', [{ filePath: path, fileId: '2' }]);

  linkRejectedMappings([{ fileId: '1', originalName: 'DSC_0001.jpg' }]);

  expect(adobeStoreRead.getStatusForFiles([path]).get(path)?.fileId).toBe('2');
});
