import type { CSSProperties, ReactElement } from 'react';
import type { ContentTypeGroup, FolderFlags } from '../../../../../common/library/records';
import {
  type ContentTypeColors,
  contentTypeGroup,
  getWorkspaceGroup,
} from '../../../../lib/folders/folder-types';
import { cn } from '../../../ui/cn';
import '../tree.css';

interface BadgeLook {
  colors: ContentTypeColors;
  size?: 'normal' | 'small';
  /** The letter of the type on the folder. */
  showBadge?: boolean;
}

interface ContentTypeBadgeProps extends BadgeLook {
  flags?: Partial<FolderFlags>;
}

/** A small folder in the colour of its content type. */
export function ContentTypeBadge({ flags, ...look }: ContentTypeBadgeProps): ReactElement {
  return <GroupBadge group={getWorkspaceGroup(flags)} {...look} />;
}

export function GroupBadge({
  group,
  colors,
  size = 'normal',
  showBadge = true,
}: BadgeLook & { group: ContentTypeGroup }): ReactElement {
  const { colorKey, badgeText } = contentTypeGroup(group);
  return (
    <span
      aria-hidden
      className={cn('type-badge', size === 'small' && 'type-badge-small')}
      style={{ '--type': colors[colorKey] } as CSSProperties}
      // A drawing, not a text: it is no part of the name of the button that it stands in.
      data-letter={showBadge ? badgeText : undefined}
    />
  );
}
