import { Plus } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkspaceListEntry } from '../../../../common/library/records';
import { getWorkspaceGroup, orderedContentTypeGroups } from '../../../lib/folders/folder-types';
import { useWorkspaces } from '../../../lib/folders/workspaces';
import { useSettings } from '../../../lib/settings/settings';
import { useRetypeFolder } from '../../workspace/folders/folder-flags';
import type { Library } from '../../workspace/library/use-library';
import { ContentTypeSheet } from '../sheets/ContentTypeSheet';
import { TouchIconButton } from '../sheets/Sheet';
import { FolderCard } from './FolderCard';

/** The workspaces, by content type. */
export function HomeScreen({ library }: { library: Library }): ReactElement {
  const { t } = useTranslation('workspace');
  const { workspaces, navigation } = library;
  const { isLoaded } = useWorkspaces();
  const { flags, colors } = library.folderTypes;
  const groups = orderedContentTypeGroups(useSettings().settings.contentTypeOrder);
  const groupOf = ({ path }: WorkspaceListEntry) => getWorkspaceGroup(flags.data[path]);
  const [held, setHeld] = useState<WorkspaceListEntry | null>(null);
  const retype = useRetypeFolder();

  return (
    <main className="min-h-0 flex-1 overflow-y-auto px-3 py-2">
      {isLoaded && workspaces.length === 0 && (
        <p className="py-6 text-center text-muted-foreground">{t('workspaces.emptyHint')}</p>
      )}
      {groups.map(({ id, label, colorKey }) => (
        <section key={id} className="mb-2">
          <div
            className="flex items-center gap-2"
            style={{ color: `color-mix(in oklab, ${colors[colorKey]} 55%, var(--foreground))` }}
          >
            <span className="size-2 rounded-full" style={{ background: colors[colorKey] }} />
            <h2 className="flex-1 text-sm font-semibold tracking-wide">{label}</h2>
            <TouchIconButton
              // Below the settings in the header.
              className="-me-2"
              icon={Plus}
              label={t('mobile.addFolderTo', { group: label })}
              onClick={() => library.addFolder(id)}
            />
          </div>
          <div className="grid grid-cols-[repeat(auto-fill,minmax(90px,1fr))] gap-2">
            {workspaces
              .filter((workspace) => groupOf(workspace) === id)
              .map((workspace) => (
                <FolderCard
                  key={workspace.id}
                  large
                  path={workspace.path}
                  name={workspace.name || workspace.path}
                  color={colors[colorKey]}
                  onOpen={navigation.navigateToFolder}
                  onHold={() => setHeld(workspace)}
                />
              ))}
          </div>
        </section>
      ))}
      {held && (
        <ContentTypeSheet
          workspaceName={held.name || held.path}
          current={groupOf(held)}
          groups={groups}
          colors={colors}
          onClose={() => setHeld(null)}
          onPick={(group, mode) => {
            setHeld(null);
            void retype(held.path, group, mode);
          }}
        />
      )}
    </main>
  );
}
