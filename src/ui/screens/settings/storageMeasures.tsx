/*
 * Measures storage through a function given by the caller and turns byte counts into text.
 * `useMeasured` runs on mount and on `again`, and a failure leaves the last measurement in place
 * beside the notice.
 */
import { hostFailureText } from '@zorvanta/platform';
import { useCallback, useEffect, useState } from 'react';
import { Notice } from '../../kit/Notice.tsx';

/** What was measured last, while it is measured anew as well. */
export function useMeasured<Measure>(measure: () => Promise<Measure>) {
  const [measured, setMeasured] = useState<Measure>();
  const [failure, setFailure] = useState<string>();
  // `measure` must keep its identity between renders, or each render would start another
  // measurement.
  const again = useCallback(async () => {
    setFailure(undefined);
    try {
      setMeasured(await measure());
    } catch (error) {
      console.error('[SettingsPage] Failed to load storage data:', error);
      setFailure(hostFailureText(error));
    }
  }, [measure]);
  useEffect(() => void again(), [again]);

  const notice = failure ? (
    <Notice tone="danger" onRetry={again}>
      Failed to load storage information. {failure}
    </Notice>
  ) : (
    measured === undefined && <p>Loading storage info...</p>
  );
  return { measured, setMeasured, notice, again };
}

const UNITS = ['B', 'KB', 'MB', 'GB'];

/**
 * 5 * 1024 ** 3 gives unit 3, "5.0 GB". Zero skips the logarithm, which would be -Infinity, and
 * larger values stay in GB.
 */
export function formatBytes(bytes: number): string {
  const unit = bytes > 0 ? Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length - 1) : 0;
  return `${(bytes / 1024 ** unit).toFixed(unit < 2 ? 0 : 1)} ${UNITS[unit]}`;
}
