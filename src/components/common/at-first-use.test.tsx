import { render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { RootErrorBoundary } from '../shell/RootErrorBoundary';
import { atFirstUse } from './at-first-use';

it('waits for its code only the first time that it is shown', async () => {
  const load = vi.fn(async () => ({ name }: { name: string }) => <p>{name}</p>);
  const Name = atFirstUse(load, 'waiting');
  expect(load).not.toHaveBeenCalled();

  expect(render(<Name name="first" />).container.textContent).toBe('waiting');
  await screen.findByText('first');
  expect(render(<Name name="second" />).container.textContent).toBe('second');
});

it('does not wait for ever for code that cannot be fetched', async () => {
  const failure = new TypeError('Failed to fetch');
  const Missing = atFirstUse(() => Promise.reject(failure));
  const onError = vi.fn();
  render(
    <RootErrorBoundary onError={onError}>
      <Missing />
    </RootErrorBoundary>,
    { onCaughtError: () => {} },
  );
  await vi.waitFor(() => expect(onError).toHaveBeenCalledWith(failure, expect.anything()));
});
