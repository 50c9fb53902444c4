import { Image } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { thumbnailAddress, useRenewedThumbnails } from '../../lib/files/media';
import { AiChatPanel } from '../ai/AiChatPanel';
import { EmptyState, Separator } from '../ui/display';
import { FileDetailsPanel, type PictureSize } from './FileDetails';

interface AiDetailsTabProps {
  selectedCount: number;
  /** The file in focus. */
  file: EnrichedFile | null;
}

export function AiDetailsTab({ selectedCount, file }: AiDetailsTabProps): ReactElement {
  const { t } = useTranslation('workspace');
  if (selectedCount > 1) return <EmptyState icon={<Image />} title={t('details.selectSingle')} />;
  return (
    <AiChatPanel path={file?.path ?? null} header={file && <FileSummary key={file.path} file={file} />} />
  );
}

function FileSummary({ file }: { file: EnrichedFile }): ReactElement {
  const [thumbnail, setThumbnail] = useState<PictureSize>();
  return (
    <>
      <div className="flex gap-3">
        <FileThumbnail file={file} onLoad={setThumbnail} />
        <div className="min-w-0">
          <div className="truncate font-medium" title={file.name}>
            {file.name}
          </div>
          <div className="text-sm wrap-anywhere text-muted-foreground select-text">{file.path}</div>
        </div>
      </div>
      <Separator />
      <FileDetailsPanel file={file} upright={thumbnail} />
      <Separator />
    </>
  );
}

interface FileThumbnailProps {
  file: EnrichedFile;
  onLoad: (size: PictureSize) => void;
}

function FileThumbnail({ file, onLoad }: FileThumbnailProps): ReactElement {
  useRenewedThumbnails();
  const address = thumbnailAddress(file, 128);
  const [failed, setFailed] = useState<string>();
  return (
    <div className="flex size-16 flex-none items-center justify-center overflow-hidden rounded-md bg-muted">
      {failed === address ? (
        <Image size={20} className="text-muted-foreground" aria-hidden />
      ) : (
        <img
          src={address}
          alt=""
          draggable={false}
          className="size-full object-cover"
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            onLoad({ width: naturalWidth, height: naturalHeight })
          }
          onError={() => setFailed(address)}
        />
      )}
    </div>
  );
}
