/*
 * Lists the kinds of issue an agent should look for and the confidence from which it reports them.
 * Checks that need a picture drop out when the agent works from page outlines, and checks that
 * need interaction drop out on discovery runs.
 */
import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

export function buildQualityObservationSection(session: ExplorerSession): string {
  const { platform, snapshotOnly, isDiscoveryRun } = session;
  const screens = snapshotOnly ? 'page snapshot' : 'screen';
  // Snapshot-only testing on the web yields "Analyze every page snapshot", asks for missing
  // content instead of missing images, and adds the Structure line. Visual, Interactive and
  // Responsive are then `false`.
  const look = isDiscoveryRun || snapshotOnly ? 'Analyze' : 'Actively test and analyze';
  return section(
    'QUALITY OBSERVATION',
    `${look} every ${screens}. Report each issue with \`report_issue\` at confidence >= 0.6:`,
    !snapshotOnly && '- Visual: broken layouts, misalignment, clipped or truncated text, overflow',
    `- Content: typos, placeholder text, wrong copy, missing ${snapshotOnly ? 'content' : 'images'}`,
    '- Logical: unexpected states, wrong data, broken flows',
    '- Cross-screen consistency: compare data repeated across screens (prices, quantities, names, dates, statuses) and report contradictions',
    !snapshotOnly &&
      !isDiscoveryRun &&
      '- Interactive: controls respond correctly (sliders adjust, toggles switch, validations fire)',
    `- UX: confusing patterns, poor accessibility${snapshotOnly ? '' : ', tiny buttons or text'}`,
    snapshotOnly && '- Structure: missing elements, broken navigation, incorrect nesting',
    platform === 'web' && !snapshotOnly && !isDiscoveryRun && RESPONSIVE_TESTING,
  );
}

/**
 * Starts with a line break, which sets its heading apart from the bullets. It applies to web runs
 * that have screenshots and may test.
 */
const RESPONSIVE_TESTING = `
Responsive Testing (only when user asks):
- Use \`switch_layout\`, then \`full_page_screenshot\` to see all content.
- Look for text cut off, horizontal overflow, overlapping elements and touch targets < 44px.`;
