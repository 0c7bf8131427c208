/*
 * Shows the dashboard with fixed plans and runs, or with none. The clock stands at the time of the
 * sample in both cases, so the age of a run never changes. Older runs are an empty list, not
 * undefined, which would mean that they are still unknown.
 */
import { useState } from 'react';
import { DashboardView } from '../dashboard/DashboardView.tsx';
import { NO_PATHS } from '../dashboard/dashboardPaths.ts';
import { DesignPage } from './DesignPage.tsx';
import { DASHBOARD_SAMPLE_TIME, SAMPLE_PLANS, SAMPLE_RUNS } from './dashboardSample.ts';
import { SAMPLE_PROJECT } from './sampleRuns.ts';

const OPTIONS = [
  { value: false, label: 'Sample' },
  { value: true, label: 'Empty state' },
];

export function DashboardDesign() {
  const [isEmpty, setIsEmpty] = useState(false);
  return (
    <DesignPage
      caption="Dashboard sandbox — invented data, fixed clock"
      options={OPTIONS}
      value={isEmpty}
      onChange={setIsEmpty}
    >
      <DashboardView
        projectId={SAMPLE_PROJECT}
        plans={isEmpty ? [] : SAMPLE_PLANS}
        runs={isEmpty ? [] : SAMPLE_RUNS}
        olderRuns={[]}
        now={DASHBOARD_SAMPLE_TIME}
        paths={NO_PATHS}
      />
    </DesignPage>
  );
}
