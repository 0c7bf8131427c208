/*
 * Shows the results view for one sample run at a time, chosen by label; the key mounts it anew for
 * each run.
 */
import { appStore, messageScreenshotUrlsAtom } from '@zorvanta/platform';
import { useState } from 'react';
import { RunView } from '../runs/RunView.tsx';
import { DesignPage } from './DesignPage.tsx';
import { RUN_SAMPLES, SAMPLE_TITLE } from './runSample.ts';

const OPTIONS = RUN_SAMPLES.map(sample => ({ value: sample, label: sample.label }));

export function ResultsDesign() {
  // The initializer runs before the view first renders, so the store already has the screenshots
  // of all samples by then. Those of other messages are kept.
  const [sample, setSample] = useState(() => {
    const screenshots = Object.assign({}, ...RUN_SAMPLES.map(({ screenshots }) => screenshots));
    appStore.set(messageScreenshotUrlsAtom, urls => ({ ...urls, ...screenshots }));
    return RUN_SAMPLES[0]!;
  });
  return (
    <DesignPage caption="Results sandbox — run state:" options={OPTIONS} value={sample} onChange={setSample}>
      <RunView key={sample.label} run={sample.run} messages={sample.messages} title={SAMPLE_TITLE} />
    </DesignPage>
  );
}
