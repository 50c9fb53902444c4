import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { ReleaseChoices } from '../../../../common/library/writable-metadata';
import { type Route, serve } from '../../../../tests/page/serve';
import { inPage } from '../../../../tests/page/test-page';
import { ModelReleaseSection } from './ModelReleaseSection';

afterEach(() => vi.unstubAllGlobals());

const ADOBE = '/api/microstock/adobe/releases';
const needsLogin = () => Response.json({ reason: 'auth' }, { status: 502 });

function show(
  chosen: Partial<ReleaseChoices>,
  routes: Record<string, Route> = {},
  switches = {},
  mixed?: string[],
) {
  const asked = serve({ '*': () => ({ fetchedAt: 1 }), ...routes });
  const onEdit = vi.fn();
  const values = {
    modelRelease: true,
    adobeReleaseTitles: [],
    shutterReleases: [],
    gettyReleaseDocs: [],
    ...chosen,
  };
  const { wrapper, client } = inPage();
  client.setQueryData(['agency-enabled'], { adobe: true, shutter: true, getty: true, ...switches });
  const mount = () =>
    render(<ModelReleaseSection values={values} mixed={new Set(mixed)} onEdit={onEdit} />, { wrapper });
  return { asked, onEdit, mount, ...mount() };
}

const click = (label: string) => fireEvent.click(screen.getByLabelText(label));

it('asks no agency while no release is attached', () => {
  expect(show({ modelRelease: false }).asked).toEqual([]);
});

it('offers no releases of an agency that is switched off', () => {
  const { asked } = show({ adobeReleaseTitles: ['Kim'] }, {}, { adobe: false });
  expect(screen.queryByText('Kim')).toBeNull();
  expect(asked).toEqual(['GET /api/microstock/shutterstock/releases', 'GET /api/model-releases/documents']);
});

it('repeats a failed read only on request, and keeps the list through a failed refresh', async () => {
  const answers = [{ releases: [{ title: 'Kim', recognised: true }], fetchedAt: 1 }, needsLogin()];
  const { asked, unmount, mount } = show(
    { adobeReleaseTitles: ['Kim', 'Gone'] },
    { [`GET ${ADOBE}`]: needsLogin, [`POST ${ADOBE}/refresh`]: () => answers.shift()! },
  );
  await screen.findByText(/^Adobe needs you to log in/);
  unmount();
  mount();
  screen.getByLabelText('Remove Gone');
  click('Refresh Manage Adobe release list');
  await screen.findByText('Missing: Gone');
  click('Refresh Manage Adobe release list');
  await screen.findByText(/log in.*Showing the list saved/);
  screen.getByLabelText('Remove Kim');
  expect(asked.filter((name) => name === `GET ${ADOBE}`)).toHaveLength(1);
});

it('dates a release of Adobe, whether that counts seconds or milliseconds', async () => {
  const time = Date.UTC(2024, 5, 15, 12);
  const releases = [time, time / 1000].map((creationDate, id) => ({ id, title: `Kim ${id}`, creationDate }));
  show({}, { [`GET ${ADOBE}`]: () => ({ releases }) });
  click('Show Manage Adobe release options');
  expect(await screen.findAllByText(new Date(time).toLocaleDateString())).toHaveLength(2);
});

it('refuses a second title beside one with a comma', () => {
  const { onEdit } = show({ adobeReleaseTitles: ['Lee, Kim'] });
  const input = screen.getByLabelText('Manage Adobe release');
  fireEvent.change(input, { target: { value: 'Sam' } });
  fireEvent.keyDown(input, { key: 'Enter' });
  expect(screen.getByRole('alert').textContent).toContain('the one inside "Lee, Kim"');
  expect(onEdit).not.toHaveBeenCalled();
});

it('takes a typed title when its user goes on, but not the beginning of one that was ticked', async () => {
  const releases = [{ title: 'Kim Lee', recognised: true }];
  const { onEdit } = show({}, { [`GET ${ADOBE}`]: () => ({ releases }) });
  const input = screen.getByLabelText<HTMLInputElement>('Manage Adobe release');
  const type = (value: string) => fireEvent.change(input, { target: { value } });
  fireEvent.focus(input);
  type('Sam');
  fireEvent.keyDown(input, { key: 'Escape' });
  fireEvent.mouseDown(document.body);
  type('Pat');
  fireEvent.keyDown(input, { key: 'Tab' });
  fireEvent.focus(input);
  const tick = async () => fireEvent.click(await screen.findByRole('checkbox', { name: /Kim Lee/ }));
  type('kim');
  await tick();
  expect(input.value).toBe('');
  type('Sam');
  await tick();
  expect(input.value).toBe('Sam');
  expect(onEdit.mock.calls.flatMap(([{ adobeReleaseTitles }]) => adobeReleaseTitles)).toEqual([
    ...['Sam', 'Pat'],
    ...['Kim Lee', 'Kim Lee'],
  ]);
});

it('puts no title in place of different ones because of a click elsewhere, which may be on "Save"', () => {
  const { onEdit } = show({}, {}, {}, ['adobeReleaseTitles']);
  const input = screen.getByLabelText('Manage Adobe release');
  fireEvent.change(input, { target: { value: 'Sam' } });
  fireEvent.mouseDown(document.body);
  expect(onEdit).not.toHaveBeenCalled();
  fireEvent.keyDown(input, { key: 'Enter' });
  expect(onEdit).toHaveBeenCalledWith({ adobeReleaseTitles: ['Sam'] });
});

it('stores names beside ids, and unticks a hidden document in every spelling', async () => {
  const hidden = { folderName: 'Kim', models: [], selectable: true, enabled: false };
  const documents = ['a.pdf', 'b.pdf'].map((fileName) => ({
    ...hidden,
    fileName,
    relativePath: `Kim/${fileName}`,
  }));
  const { onEdit } = show(
    { shutterReleases: [{ id: '1', name: 'Old' }], gettyReleaseDocs: ['Kim/a.pdf', 'kim\\A.pdf'] },
    {
      'GET /api/microstock/shutterstock/releases': () => ({ releases: [{ id: '2', name: 'Sam' }] }),
      'GET /api/model-releases/documents': () => ({ documents }),
    },
  );
  click('Show Manage Shutter release options');
  fireEvent.click(await screen.findByRole('checkbox', { name: /Sam/ }));
  click('Show Manage release options');
  fireEvent.click(await screen.findByRole('checkbox', { name: /a\.pdf/, checked: true }));
  expect(screen.queryByText('b.pdf')).toBeNull();
  expect(onEdit.mock.calls.flat()).toEqual([
    {
      shutterReleases: [
        { id: '1', name: 'Old' },
        { id: '2', name: 'Sam' },
      ],
    },
    { gettyReleaseDocs: [] },
  ]);
});
