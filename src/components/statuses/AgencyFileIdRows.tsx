import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, agencyKey, TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { verdictAt } from '../../lib/agencies/statuses/file-status';
import { datePartOf, formatRejectionReason } from '../../lib/agencies/statuses/rejections';
import { untrackedUploadsOf } from '../../lib/agencies/upload-targets';
import { formatEpochDate, formatZonedTimestamp } from '../../lib/text/format';
import './statuses.css';

interface AgencyFileIdRowsProps {
  file: EnrichedFile;
  /** The details list every agency; the properties only those that have the file. */
  variant: 'details' | 'properties';
}

/** What each agency knows of a file. Rows of a `dl` with two columns. */
export function AgencyFileIdRows({ file, variant }: AgencyFileIdRowsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const showsAll = variant === 'details';
  const uploads = untrackedUploadsOf(file);
  return (
    <>
      {TRACKED_AGENCIES.filter((agency) => showsAll || file[`${agency}FileId`]).map((agency) => (
        <Row key={agency} label={t(`info.${agencyKey(agency)}Id`)}>
          {file[`${agency}FileId`] && <AgencyIdLines file={file} agency={agency} />}
        </Row>
      ))}
      {(showsAll || uploads.length > 0) && (
        <Row label={t('info.uploaded')}>
          {uploads.map((agency) => (
            <Line key={agency} date={formatEpochDate(file.agencyDates?.[agency])}>
              {AGENCIES[agency].name}
            </Line>
          ))}
        </Row>
      )}
    </>
  );
}

function Row({ label, children }: { label: string; children: ReactNode }): ReactElement {
  return (
    <>
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="min-w-0 tabular-nums select-text">{children}</dd>
    </>
  );
}

interface LineProps {
  caption?: ReactNode;
  date?: string;
  children?: ReactNode;
}

/** In a narrow panel the caption and the date go below, so that an id is not torn apart. */
function Line({ caption, date, children }: LineProps): ReactElement {
  return (
    <div className="flex flex-wrap items-baseline gap-x-2">
      <span className="min-w-0 break-all">{children}</span>
      <span className="ms-auto flex items-baseline gap-2 text-sm text-muted-foreground">
        {caption}
        {date && <span className="whitespace-nowrap">{date}</span>}
      </span>
    </div>
  );
}

function AgencyIdLines({ file, agency }: { file: EnrichedFile; agency: TrackedAgency }): ReactElement {
  const { t } = useTranslation('workspace');
  const { website } = AGENCIES[agency];
  const submittedOn = formatEpochDate(file.agencyDates?.[agency]);
  const verdict = verdictAt(file, agency);
  const { reason, date } = verdict === 'rejected' ? rejectionAt(file, agency) : NO_REJECTION;
  const batchId = agency === 'getty' && file.gettyBatchId;
  const catalog = agency === 'shutterstock' && verdict === 'approved' && file.ssDataCatalogMediaType;

  const verdictLabel = verdict && (
    <span className={`status-text status-${verdict}`}>
      {catalog ? (
        <PortalLink address={`${website}/data-catalog/${encodeURIComponent(catalog)}`}>
          {`${t('grid.filter.approved')} ${t('info.dataLicensing')}`}
        </PortalLink>
      ) : (
        t(`grid.filter.${verdict}`)
      )}
    </span>
  );
  return (
    <>
      <Line caption={submittedOn && <span>{t('grid.filter.submitted')}</span>} date={submittedOn}>
        {file[`${agency}FileId`]}
      </Line>
      {(batchId || verdict) && (
        <Line caption={verdictLabel} date={date && datePartOf(date)}>
          {batchId && (
            <PortalLink address={`${website}/contribute/batches/${encodeURIComponent(batchId)}`}>
              {`(${batchId})`}
            </PortalLink>
          )}
        </Line>
      )}
      {reason && <div className="status-text status-rejected text-end text-sm italic">{reason}</div>}
    </>
  );
}

function PortalLink({ address, children }: { address: string; children: string }): ReactElement {
  return (
    <a href={address} target="_blank" rel="noopener noreferrer" className="text-inherit underline">
      {children}
    </a>
  );
}

interface Rejection {
  reason?: string;
  date?: string;
}

const NO_REJECTION: Rejection = {};

function rejectionAt(file: EnrichedFile, agency: TrackedAgency): Rejection {
  switch (agency) {
    case 'adobe':
      return { reason: file.adobeRejectionReason, date: file.adobeRejectionDate };
    case 'shutterstock':
      return { reason: formatRejectionReason(file.ssRejectionReason), date: file.ssRejectionDateReviewed };
    case 'getty':
      return { reason: file.gettyRejectionReason, date: formatZonedTimestamp(file.gettyRejectionDate ?? '') };
  }
}
