import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import {
  ftpTargetKey,
  parseFtpDestMenuActionId,
  uploadMarkActionId,
  useUploadMarkRequest,
} from './upload-targets';

test('a menu entry of an FTP destination leads back to its target', () => {
  const agency = ftpTargetKey('abcde12345');
  const id = uploadMarkActionId({ agency, action: 'clear' });
  expect(id).toBe('ftpdest:clear:abcde12345');
  expect(parseFtpDestMenuActionId(id)).toEqual({ op: 'clear', key: agency });
  expect(uploadMarkActionId({ agency: 'pond5', action: 'mark' })).toBe('untracked-pond5-mark');
});

test.each(['ftpdest:move:abcde12345', 'ftpdest:mark:abc', 'untracked-pond5-mark'])('%s is none', (id) => {
  expect(parseFtpDestMenuActionId(id)).toBeNull();
});

test('hands a request over once, and a cancelled one never', () => {
  const { result } = renderHook(useUploadMarkRequest);
  act(() => result.current.requestMark('pond5', 'Pond5'));
  let taken: unknown;
  act(() => {
    taken = result.current.confirm();
  });
  expect(taken).toEqual({ agency: 'pond5', action: 'mark', name: 'Pond5' });
  expect(result.current.pending).toBeNull();

  act(() => result.current.requestClear('dreamstime'));
  act(() => result.current.cancel());
  act(() => {
    taken = result.current.confirm();
  });
  expect(taken).toBeNull();
});
