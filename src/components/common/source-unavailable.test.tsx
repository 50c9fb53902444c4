import { render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { SourceUnavailableError } from '../../lib/files/sources';
import { initI18n } from '../../lib/text/i18n';
import { SourceUnavailableNotice, SourceUnavailableResultsBanner } from './source-unavailable';

initI18n();

test('says which folder is away and tries again', () => {
  const retry = vi.fn();
  const { rerender } = render(
    <SourceUnavailableNotice error={new SourceUnavailableError('/nas', 'denied')} onRetry={retry} />,
  );
  expect(screen.getByRole('alert').textContent).toMatch(/permission.*Folder: \/nas/);
  screen.getByRole('button', { name: 'Retry' }).click();
  expect(retry).toHaveBeenCalledOnce();

  rerender(<SourceUnavailableNotice error={new Error('Busy')} onRetry={retry} />);
  expect(screen.queryByRole('alert')).toBeNull();
});

test.each([
  [0, undefined],
  [1, '1 result is on'],
  [2, '2 results are on'],
])('with %i results out of reach', (count, text) => {
  const away = Array.from({ length: count }, (_, at) => ({
    path: `/${at}`,
    sourceUnavailable: 'missing' as const,
  }));
  render(<SourceUnavailableResultsBanner files={[{ path: '/there' }, ...away]} onRetry={() => {}} />);
  if (text) expect(screen.getByRole('alert').textContent).toContain(text);
  else expect(screen.queryByRole('alert')).toBeNull();
});
