import i18next from 'i18next';
import { useEffect } from 'react';
import type { WritableMetadata } from '../../../common/library/writable-metadata';
import { subscribeServerEvents } from '../../lib/client/event-bus';
import { copyText } from '../../lib/files/files';
import { fileNameOf } from '../../lib/files/paths';
import { notify } from '../../lib/shell/toast';

const LABELS = {
  title: 'workspace:metadata.title',
  description: 'workspace:metadata.description',
  keywords: 'workspace:grid.field.keywords',
  country: 'workspace:metadata.country',
} as const;

/** The notices that are still there: with the window, their texts would go for good. */
const shown = new Set<string>();

export const countLostTexts = () => shown.size;
export const forgetLostTexts = () => shown.clear();

/** Of pages that closed before they could tell of them. */
export function useLostTextNews(): void {
  useEffect(
    () =>
      subscribeServerEvents('status', (event) => {
        if (event?.type !== 'metadata:lost') return;
        for (const { path, edit } of event.edits) {
          const { keywordChange, ...values } = edit;
          tellLostTexts(path, { ...values, ...(keywordChange && { keywords: keywordChange.added }) });
        }
      }),
    [],
  );
}

/** Shows what was typed for a photo that is gone, until the user has done with it. */
export function tellLostTexts(path: string, values: Partial<WritableMetadata>): void {
  const { t } = i18next;
  const fields = (Object.keys(LABELS) as (keyof typeof LABELS)[]).filter((field) => values[field]?.length);
  const texts = fields.map((field) => [values[field]].flat().join(', '));
  if (Object.keys(values).length === 0) return;
  // Not the text alone: two photos of one name may go.
  const id = `lost-${path}-${texts.join()}`;
  if (texts.length > 0) shown.add(id);
  notify.error(t('workspace:metadata.photoGone', { name: fileNameOf(path) }), {
    id,
    onDismiss: () => void shown.delete(id),
    description: fields.map((field, at) => `${t(LABELS[field])}: ${texts[at]}`).join('\n'),
    descriptionClassName: 'whitespace-pre-line wrap-anywhere select-text',
    duration: Number.POSITIVE_INFINITY,
    ...(texts.length > 0 && {
      action: {
        label: t('workspace:metadata.copyLostTexts'),
        onClick: (event) => {
          // It stays: what is copied next takes this one's place.
          event.preventDefault();
          void copyText(texts.join('\n'), t);
        },
      },
    }),
  });
}
