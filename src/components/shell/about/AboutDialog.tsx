import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { APP_VERSION, BUILD_HASH, BUILD_TIME } from '../../../lib/shell/build-info';
import { desktopApi } from '../../../lib/shell/desktop';
import { HOMEPAGE_URL, PRODUCT_DOMAIN, SUPPORT_EMAIL, SUPPORT_MAILTO } from '../../../lib/shell/vendor-links';
import { Dialog, DialogBody } from '../../ui/dialog';
import { ScrollArea, Separator } from '../../ui/display';
import { DebugLogCard } from './DebugLogCard';
import { WHATS_NEW } from './whats-new';

export function AboutDialog({ onClose }: { onClose: () => void }): ReactElement {
  const { t } = useTranslation('common');
  return (
    <Dialog open onClose={onClose} title="Corvalo" width={384}>
      <DialogBody className="flex flex-col gap-3 pt-1">
        <div className="select-text">
          <div>{t('about.version', { version: APP_VERSION })}</div>
          {BUILD_HASH && (
            <div className="text-xs text-muted-foreground">
              {t('about.build', { hash: BUILD_HASH, time: localDate(BUILD_TIME) })}
            </div>
          )}
        </div>

        {WHATS_NEW.length > 0 && (
          <>
            <Separator />
            <section>
              <h3 className="font-medium">{t('update.whatsNewHeading')}</h3>
              <ScrollArea tabIndex={0} className="mt-1 max-h-40 text-sm">
                <ul className="list-disc ps-4">
                  {WHATS_NEW.map((line) => (
                    <li key={line}>{line}</li>
                  ))}
                </ul>
              </ScrollArea>
            </section>
          </>
        )}

        {(HOMEPAGE_URL || SUPPORT_EMAIL) && (
          <div>
            {HOMEPAGE_URL && (
              <div>
                {t('about.homepageLine', { url: '' })}
                <a href={HOMEPAGE_URL} target="_blank" rel="noreferrer">
                  {PRODUCT_DOMAIN}
                </a>
              </div>
            )}
            {SUPPORT_EMAIL && (
              <div>
                {t('about.supportLine', { email: '' })}
                <a href={SUPPORT_MAILTO}>{SUPPORT_EMAIL}</a>
              </div>
            )}
          </div>
        )}

        {desktopApi().debugLogSave && <DebugLogCard />}

        <div className="text-xs text-muted-foreground">
          {t('about.copyright', { year: new Date().getFullYear() })}
        </div>
      </DialogBody>
    </Dialog>
  );
}

function localDate(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? time : date.toLocaleDateString();
}
