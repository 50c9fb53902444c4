import { expect, it } from 'vitest';
import { isSignaturePath } from './signature-path';

it('lets drawing commands pass and nothing else', () => {
  const drawn = ['', 'M 10 20 L 30 40', 'M -1.5 2 Q 3 4 5 6'];
  const refused = [
    'M 1,2',
    'm 1 2',
    'M 1 2 Z',
    'M 1 2 C 3',
    'M 1 2"',
    'M 1 2\n',
    'M 1\nL 2',
    12,
    null,
    ['M 1 2'],
  ];
  expect([...drawn, ...refused].filter(isSignaturePath)).toEqual(drawn);
});
