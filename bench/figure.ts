/** One measured figure, printed as one JSON line. */
export interface Figure {
  name: string;
  /** A median of enough runs to be stable on a noisy machine. */
  value: number;
  unit: string;
  goal?: number;
  /** The same step done by a peer, or the least it can take, measured in the same run. */
  against?: number;
  /** value / against */
  ratio?: number;
}

export type Report = (figure: Figure) => void;

export function median(values: number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? sorted[middle] : (sorted[middle - 1] + sorted[middle]) / 2;
}
