import { lazy, memo, type ReactElement, Suspense, useState } from 'react';
import { TabPanel } from '../ui/tabs';

const MsReportScreen = lazy(async () => ({ default: (await import('./MsReportScreen')).MsReportScreen }));

/** Costs nothing until it is first shown, and stays from then on. */
export const ReportTab = memo(function ReportTab({ isActive }: { isActive: boolean }): ReactElement {
  const [wasShown, setShown] = useState(isActive);
  if (isActive && !wasShown) setShown(true);
  return (
    <TabPanel value="ms-report" keepMounted>
      <Suspense>{wasShown && <MsReportScreen />}</Suspense>
    </TabPanel>
  );
});
