import { type IssueSeverity, knownSeverity } from '@zorvanta/shared-types';

interface SeverityColors {
  /** Beside a title in a list. */
  dot: string;
  /** On a card in the chat. */
  finding: string;
  /** On the issue's own page, under white words. */
  badge: string;
}

const COLORS: Readonly<Record<IssueSeverity, SeverityColors>> = {
  high: { dot: 'var(--danger)', finding: 'var(--finding-high)', badge: 'var(--severity-high)' },
  medium: { dot: 'var(--warning)', finding: 'var(--finding-medium)', badge: 'var(--severity-medium)' },
  low: { dot: 'var(--neutral)', finding: 'var(--finding-low)', badge: 'var(--severity-low)' },
};

/** Nothing for what is no severity. */
export function severityColors(word: string): SeverityColors | undefined {
  const severity = knownSeverity(word);
  return severity && COLORS[severity];
}
