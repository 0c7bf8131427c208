/**
 * Gives the color for a severity in any letter case; unknown ones count as low.
 */
const COLORS: Readonly<Record<string, string | undefined>> = {
  critical: 'var(--finding-high)',
  high: 'var(--finding-high)',
  medium: 'var(--finding-medium)',
};

export const severityColor = (severity: string): string =>
  COLORS[severity.toLowerCase()] ?? 'var(--finding-low)';
