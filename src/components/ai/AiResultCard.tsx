import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { AiRecognitionResult } from '../../../common/ai/recognition';
import { Badge } from '../ui/display';

const SHOWN_KEYWORDS = 20;

interface AiResultCardProps {
  result: AiRecognitionResult;
  fileName?: string;
}

export function AiResultCard({ result, fileName }: AiResultCardProps): ReactElement {
  const { t } = useTranslation('ai');
  const { title, description, keywords } = result;
  const rest = keywords.length - SHOWN_KEYWORDS;
  return (
    <div className="flex flex-none flex-col gap-1.5 rounded-md border p-2 text-sm select-text">
      {fileName && <div className="truncate font-semibold">{fileName}</div>}
      {(title || description || keywords.length > 0) && (
        <dl className="wrap-anywhere [&>dt]:text-xs [&>dt]:text-muted-foreground [&>dd+dt]:mt-1.5">
          <dt>{t('result.title')}</dt>
          <dd>{title}</dd>
          <dt>{t('result.description')}</dt>
          <dd>{description}</dd>
          <dt>{t('result.keywords', { count: keywords.length })}</dt>
          <dd className="mt-0.5 flex flex-wrap items-center gap-1">
            {[...new Set(keywords.slice(0, SHOWN_KEYWORDS))].map((keyword) => (
              <Badge key={keyword}>{keyword}</Badge>
            ))}
            {rest > 0 && <span className="text-xs text-muted-foreground">{t('result.more', { rest })}</span>}
          </dd>
        </dl>
      )}
    </div>
  );
}
