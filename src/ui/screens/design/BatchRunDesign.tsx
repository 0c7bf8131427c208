/*
 * Shows the batch-run view with a fixed sample, and the chosen variant decides what it gets. Two
 * variants differ in their data, while the stale one keeps the full sample and adds a failure
 * text.
 */
import { useState } from 'react';
import { BatchRunView } from '../runs/BatchRunView.tsx';
import { BATCH_SAMPLE } from './batchSample.ts';
import { DesignPage } from './DesignPage.tsx';
import { SAMPLE_PROJECT } from './sampleRuns.ts';

/**
 * The plans lose their label ids along with the list, so none refers to a label that is not there.
 */
const UNLABELLED = {
  ...BATCH_SAMPLE,
  labels: [],
  plans: BATCH_SAMPLE.plans.map(plan => ({ ...plan, labelIds: [] })),
};

const OPTIONS = [
  { value: 'labelled', label: 'With labels' },
  { value: 'unlabelled', label: 'Without labels' },
  { value: 'stale', label: 'Not refreshed' },
] as const;

export function BatchRunDesign() {
  const [variant, setVariant] = useState<(typeof OPTIONS)[number]['value']>('labelled');
  return (
    <DesignPage
      caption="Batch-run sandbox — invented data, fixed clock"
      options={OPTIONS}
      value={variant}
      onChange={setVariant}
    >
      <BatchRunView
        projectId={SAMPLE_PROJECT}
        data={variant === 'unlabelled' ? UNLABELLED : BATCH_SAMPLE}
        failure={variant === 'stale' ? 'HTTP 500: sandbox demo' : undefined}
      />
    </DesignPage>
  );
}
