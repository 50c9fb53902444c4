/*
 * Offers the log domains as toggle buttons for a filter kept as one comma-separated string. The
 * string is split on each render, a click runs the names through toggleDomain, and the joined
 * result goes to onValueChange; the component keeps no state of its own.
 */
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  DOMAIN_DESCRIPTIONS,
  isAgencyDomain,
  LOG_DOMAINS,
  type LogDomain,
} from '../../../../common/log-domains';
import { useDdns } from '../../../lib/settings/ddns';
import { Button } from '../../ui/button';
import { Tooltip } from '../../ui/tooltip';

/**
 * Agency domains get no button here.
 */
const FILTER_DOMAINS = LOG_DOMAINS.filter((domain) => !isAgencyDomain(domain));

interface DebugTagPickerProps {
  /** Names with commas between them; none lets everything pass. */
  value: string;
  onValueChange: (value: string) => unknown;
}

export function DebugTagPicker({ value, onValueChange }: DebugTagPickerProps): ReactElement {
  const { t } = useTranslation('settings');
  const ddns = useDdns();
  const offered = FILTER_DOMAINS.filter((domain) => domain !== 'ddns' || ddns);
  // Splitting an empty string gives one empty name, which the filter drops, so no filter becomes
  // an empty list.
  const selected = value.split(',').filter(Boolean);
  return (
    <div>
      <div className="mb-1.5 text-sm text-muted-foreground">{t('developer.filterTags')}</div>
      <div className="flex flex-wrap gap-1">
        {offered.map((domain) => (
          <Tooltip key={domain} content={DOMAIN_DESCRIPTIONS[domain]}>
            <Button
              size="sm"
              variant="ghost"
              className="border-border"
              aria-pressed={selected.length === 0 || selected.includes(domain)}
              onClick={() => onValueChange(toggleDomain(selected, domain, offered).join())}
            >
              {domain}
            </Button>
          </Tooltip>
        ))}
      </div>
      <div className="mt-1.5 text-xs text-muted-foreground">{t('developer.log.alwaysShown')}</div>
    </div>
  );
}

/** Taking the last one away that the user sees lets all pass again, whatever else the filter holds. */
export function toggleDomain(selected: string[], domain: LogDomain, offered: readonly LogDomain[]): string[] {
  // With no filter all buttons look pressed, yet the list is empty, so the first click narrows the
  // log to that one domain.
  if (!selected.includes(domain)) return [...selected, domain];
  const left = selected.filter((name) => name !== domain);
  // If ddns is selected but not offered, removing the last visible name would leave a filter
  // without a pressed button; the result is [] instead.
  return left.some((name) => (offered as readonly string[]).includes(name)) ? left : [];
}
