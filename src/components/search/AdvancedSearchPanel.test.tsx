import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, it } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { AdvancedSearchPanel } from './AdvancedSearchPanel';
import { type AdvancedSearch, createAdvancedSearch } from './advanced-search';

initI18n();

let search: AdvancedSearch;

beforeEach(() => {
  localStorage.clear();
  search = createAdvancedSearch(() => ({ workspaces: [], folderFlags: {} }));
  render(
    <AdvancedSearchPanel search={search} workspaces={[]} folderFlags={{}} onOpenInWorkspace={() => {}} />,
  );
});

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

it('always looks for the text somewhere', async () => {
  const user = userEvent.setup();
  await user.click(screen.getByRole('checkbox', { name: 'Keywords' }));
  await user.click(screen.getByRole('checkbox', { name: 'Filename & ID' }));
  expect(search.get().filters.searchIn).toEqual(['filename']);
  await user.click(screen.getByRole('checkbox', { name: 'Description' }));
  expect(search.get().filters.searchIn).toEqual(['filename', 'description']);
});

it('searches only with something to look for, in the chosen folders alone', async () => {
  expect(button('Search').disabled).toBe(true);
  act(() => void search.addFolderToScope('/p/Trips'));
  expect(button('Search').disabled).toBe(false);
  expect(screen.getByRole<HTMLButtonElement>('combobox', { name: 'Folder' }).disabled).toBe(true);
  expect(screen.getByText('Enter a search query')).toBeTruthy();
  await userEvent.click(button('Remove folder Trips'));
  expect(search.get().filters.folderScope).toEqual([]);
});

it('says which part of the hits is in view', async () => {
  const paths = Array.from({ length: 1234 }, (_, at) => `/p/${at}.jpg`);
  act(() => search.set({ hits: { paths, folderGroups: [] } }));
  await userEvent.click(button('Next page'));
  expect(screen.getByText('1234 matches · 1001–1234 (page 2/2)')).toBeTruthy();
  expect(button('Next page').disabled).toBe(true);
  act(() => search.setRenderPageSize(0));
  expect(screen.getByText('1234 matches')).toBeTruthy();
});
