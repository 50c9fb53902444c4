import { beforeEach, expect, test, vi } from 'vitest';
import { recordAgencyReply } from '../../recorder/recorder';
import { recordShutterstockFtpsRefusal } from './recording-step';

vi.mock('../../recorder/recorder');

beforeEach(() => {
  vi.mocked(recordAgencyReply).mockClear();
});

const failure = (code: number | string, message: string) => Object.assign(new Error(message), { code });
const REFUSED = {
  succeeded: [],
  failed: ['a.jpg'],
  connectedWorkers: 0,
  rejectedWorkers: 8,
  connectError: failure(530, '530 Login incorrect'),
};

test.each([
  ['a refused login', {}, false, [{ code: 530, message: '530 Login incorrect' }]],
  ['a stopped run', {}, true, []],
  ['a part of the connections', { connectedWorkers: 3 }, false, []],
  ['a server out of reach', { connectError: failure('ECONNREFUSED', 'refused') }, false, []],
])('what is recorded of %s', (_, fields, aborted, bodies) => {
  recordShutterstockFtpsRefusal({ ...REFUSED, ...fields }, 1, aborted);
  expect(vi.mocked(recordAgencyReply).mock.calls.map(([{ body }]) => body)).toEqual(bodies);
});
