import { memo, type ReactElement, useState } from 'react';
import { atFirstUse } from '../common/at-first-use';
import { TabPanel } from '../ui/tabs';

const MsReportScreen = atFirstUse(async () => (await import('./MsReportScreen')).MsReportScreen);

/** Costs nothing until it is first shown, and stays from then on. */
export const ReportTab = memo(function ReportTab({ isActive }: { isActive: boolean }): ReactElement {
  const [wasShown, setShown] = useState(isActive);
  if (isActive && !wasShown) setShown(true);
  return (
    <TabPanel value="ms-report" keepMounted>
      {wasShown && <MsReportScreen />}
    </TabPanel>
  );
});
