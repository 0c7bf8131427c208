/** "22s", "2m 05s": times that the run measured itself, since models have no clock. */
export function formatMeasuredDuration(milliseconds: number): string {
  const total = Math.max(0, Math.round(milliseconds / 1000));
  const [minutes, seconds] = [Math.floor(total / 60), total % 60];
  if (minutes === 0) return `${seconds}s`;
  return seconds === 0 ? `${minutes}m` : `${minutes}m ${`${seconds}`.padStart(2, '0')}s`;
}
