import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { QuickSearchResult } from '../../../common/library/search';
import { serve } from '../../../tests/page/serve';
import { initI18n } from '../../lib/text/i18n';
import { GlobalSearchBox } from './GlobalSearchBox';

initI18n();
// jsdom has no layout to scroll in.
Element.prototype.scrollIntoView = () => {};

const hit = (filename: string, more: Partial<QuickSearchResult> = {}): QuickSearchResult => ({
  filename,
  folderPath: '/photos',
  filePath: `/photos/${filename}`,
  adobeId: '111',
  shutterstockId: '222',
  matchType: 'filename',
  ...more,
});

/** Requests wait here until the test answers them, in whatever order it likes. */
const asked = new Map<string, (results: QuickSearchResult[]) => Promise<void>>();

beforeEach(() => {
  vi.useFakeTimers();
  asked.clear();
  serve({
    '*': (_body, url) =>
      new Promise<Response>((resolve) => {
        const query = url.searchParams.get('q') ?? '';
        asked.set(query, async (results) => {
          await act(async () => {
            resolve(Response.json({ results }));
            await vi.advanceTimersByTimeAsync(0);
          });
        });
      }),
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function renderBox(redirect?: (query: string) => void) {
  const onNavigate = vi.fn();
  render(<GlobalSearchBox onNavigate={onNavigate} onRedirectToAdvancedSearch={redirect} />);
  const field = screen.getByRole<HTMLInputElement>('combobox');
  field.focus();
  const type = (value: string, pause = 300) => {
    fireEvent.change(field, { target: { value } });
    act(() => void vi.advanceTimersByTime(pause));
  };
  const press = (key: string) => fireEvent.keyDown(field, { key });
  return { onNavigate, field, type, press };
}

const shown = () => screen.queryAllByRole('option').map((option) => option.textContent);
const highlighted = () => screen.getByRole('option', { selected: true }).textContent;

it('asks once the typing pauses, from two characters on', () => {
  const { type } = renderBox();
  type('a');
  type('ab', 299);
  type('abc');
  expect([...asked.keys()]).toEqual(['abc']);
});

it('drops an answer that is no longer asked for', async () => {
  const { type } = renderBox();
  type('ab');
  type('abc');
  await asked.get('abc')?.([hit('new.jpg')]);
  await asked.get('ab')?.([hit('old.jpg')]);
  expect(shown()).toEqual(['new.jpg/photos']);

  type('abcd');
  type('');
  await asked.get('abcd')?.([hit('late.jpg')]);
  expect(shown()).toEqual([]);
});

it('walks through the hits in a ring and opens the highlighted one', async () => {
  const { type, press, onNavigate, field } = renderBox();
  type('jpg');
  await asked.get('jpg')?.([hit('1.jpg'), hit('2.jpg'), hit('3.jpg')]);
  press('ArrowUp');
  expect(highlighted()).toContain('3.jpg');
  press('ArrowDown');
  expect(highlighted()).toContain('1.jpg');
  press('Enter');
  expect(onNavigate).toHaveBeenCalledWith('/photos', '1.jpg');
  expect(field.value).toBe('');
  expect(shown()).toEqual([]);
});

it('hands Enter to the advanced search, but not the one that ends a composed word', async () => {
  const redirect = vi.fn();
  const { type, press, field, onNavigate } = renderBox(redirect);
  type(' 海邊 ');
  await asked.get(' 海邊 ')?.([hit('1.jpg')]);
  press('ArrowDown');
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  expect(redirect).not.toHaveBeenCalled();
  press('Enter');
  expect(redirect).toHaveBeenCalledWith('海邊');
  expect(onNavigate).not.toHaveBeenCalled();
  expect(field.value).toBe('');
});

it('says by which id a file was found, and closes on a click elsewhere', async () => {
  const { type } = renderBox();
  type('111');
  await asked.get('111')?.([hit('a.jpg', { matchType: 'adobe_id' }), hit('b.jpg')]);
  expect(screen.getAllByText(/111|global\.adobeId/)).toHaveLength(1);
  fireEvent.mouseDown(screen.getByText('a.jpg'));
  expect(shown()).toHaveLength(2);
  fireEvent.mouseDown(document.body);
  expect(shown()).toEqual([]);
});

it('keeps its Escape from the page, which has a search of its own', async () => {
  const { type, press, field } = renderBox();
  type('jpg');
  await asked.get('jpg')?.([hit('1.jpg')]);
  const isLeftToPage = press('Escape');
  expect([isLeftToPage, shown(), field.value]).toEqual([false, [], 'jpg']);
});
