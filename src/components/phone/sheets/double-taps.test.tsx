import { fireEvent, render, screen } from '@testing-library/react';
import { type ReactElement, useState } from 'react';
import { expect, it, vi } from 'vitest';
import { CONTENT_TYPE_GROUPS } from '../../../lib/folders/folder-types';
import { initI18n } from '../../../lib/text/i18n';
import { Button } from '../../ui/button';
import { FolderCard } from '../folder/FolderCard';
import { ContentTypeSheet } from './ContentTypeSheet';
import { ListRow, Sheet } from './Sheet';

initI18n();
vi.useFakeTimers();

const onPress = vi.fn();

function List(): ReactElement {
  const [isOpen, setOpen] = useState(false);
  return (
    <Sheet title="Settings" onClose={() => {}}>
      {isOpen ? (
        <Button onClick={onPress}>Test login session</Button>
      ) : (
        <ListRow icon={null} label="Credentials" onClick={() => setOpen(true)} />
      )}
    </Sheet>
  );
}

const types = (
  <ContentTypeSheet
    workspaceName="Trips"
    current="ai"
    groups={CONTENT_TYPE_GROUPS}
    colors={{ default: '', commercial: '', editorial: '', aiGenerated: '', illustration: '' }}
    onPick={onPress}
    onClose={() => {}}
  />
);

function Home(): ReactElement {
  const [folder, openFolder] = useState<string>();
  if (folder) return <Button onClick={onPress}>New folder</Button>;
  return <FolderCard path="/p" name="Trips" color="" onOpen={openFolder} onHold={() => {}} />;
}

it.each([
  ['Trips', 'New folder', <Home key="" />],
  ['Credentials', 'Test login session', <List key="" />],
  ['DEFAULT', 'Clear all to Default', types],
])('a second tap on "%s" does not press "%s", which has taken its place', (first, second, sheet) => {
  onPress.mockClear();
  render(sheet);
  vi.runAllTimers();
  const tap = (name: string) => {
    const button = screen.getByRole('button', { name });
    fireEvent.pointerDown(button, { pointerType: 'touch', clientY: 600 });
    fireEvent.click(button, { detail: 1, clientY: 600 });
  };
  tap(first);
  tap(second);
  expect(onPress).not.toHaveBeenCalled();
  vi.runAllTimers();
  tap(second);
  expect(onPress).toHaveBeenCalledOnce();
});
