import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { it } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { fileAt, inPage } from '../../../tests/page/test-page';
import { AiDetailsTab } from './AiDetailsTab';

it.each([
  ['upright', [85, 128], '4000 x 6000'],
  ['lying', [128, 85], '6000 x 4000'],
])('tells the size of a picture as it is seen: %s', async (_, [naturalWidth, naturalHeight], told) => {
  serve({ 'GET /api/metadata': () => ({ width: 6000, height: 4000 }), '*': () => ({}) });
  const { container } = render(<AiDetailsTab selectedCount={1} file={fileAt('/p/a.jpg')} />, inPage());
  await screen.findByText('6000 x 4000');
  const thumbnail = container.querySelector('img')!;
  Object.defineProperties(thumbnail, {
    naturalWidth: { value: naturalWidth },
    naturalHeight: { value: naturalHeight },
  });
  fireEvent.load(thumbnail);
  screen.getByText(told);
  cleanup();
});
