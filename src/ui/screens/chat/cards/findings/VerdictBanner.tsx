import type { FindingsVerdict, TestedArea } from '@zorvanta/engine-core';
import { VERDICT_TITLES } from '@zorvanta/platform';
import { CircleCheck, CircleHelp, CircleSlash, type LucideIcon, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { bindShortWords } from '../../../../kit/bindShortWords.ts';
import { VIEWPORT_PRESETS } from '../../../../parts/project/viewportPresets.ts';
import styles from './VerdictBanner.module.css';

interface VerdictStyle {
  Icon: LucideIcon;
  tone: 'pass' | 'attention' | 'unclear' | 'fail';
}

const NEEDS_ATTENTION: VerdictStyle = { Icon: TriangleAlert, tone: 'attention' };

const VERDICT_STYLES: Readonly<Record<FindingsVerdict['recommendation'], VerdictStyle>> = {
  ship: { Icon: CircleCheck, tone: 'pass' },
  ship_with_known_risks: NEEDS_ATTENTION,
  conditional_ship: NEEDS_ATTENTION,
  inconclusive: { Icon: CircleHelp, tone: 'unclear' },
  do_not_ship: { Icon: CircleSlash, tone: 'fail' },
};

/** What it all comes to. */
export function VerdictBanner({
  verdict,
  areas,
  places = [],
}: {
  verdict: FindingsVerdict;
  areas: readonly TestedArea[];
  places?: readonly string[];
}) {
  const { recommendation, rationale, not_tested } = verdict;
  // Nobody may take a verdict that this version does not know for a good one.
  const known = recommendation in VERDICT_STYLES ? recommendation : 'do_not_ship';
  const { Icon, tone } = VERDICT_STYLES[known];
  return (
    <header className={styles[tone]}>
      <h3 className={styles.label}>
        <Icon size="1em" className={styles.icon} />
        {VERDICT_TITLES[known].toUpperCase()}
      </h3>
      {rationale && <p className={styles.rationale}>{bindShortWords(rationale)}</p>}
      {[...describePlaces(places), ...describeLayouts(areas)].map(line => (
        <p key={line} className={styles.subject}>
          {line}
        </p>
      ))}
      {not_tested.length > 0 && <Gaps gaps={not_tested} rationale={rationale} />}
    </header>
  );
}

/** A project may have a shop on the web, one for tests, and one on each developer's machine. */
const describePlaces = (places: readonly string[]): string[] =>
  places.length > 0 ? [`App under test: ${places.join(', ')}`] : [];

/** A verdict on the view of a phone says little of the one on a laptop. */
function describeLayouts(areas: readonly TestedArea[]): string[] {
  return VIEWPORT_PRESETS.flatMap(preset => {
    const names = areas.filter(({ layout }) => layout === preset.key).map(({ name }) => name);
    return names.length > 0 ? `Tested at ${preset.width}×${preset.height}: ${names.join(', ')}` : [];
  });
}

const SHOWN_AT_FIRST = 3;

/** Not all at once, or they would push the issues out of view. */
function Gaps({ gaps, rationale = '' }: { gaps: FindingsVerdict['not_tested']; rationale?: string }) {
  const [isWhole, setIsWhole] = useState(gaps.length <= SHOWN_AT_FIRST + 1);
  return (
    <div className={styles.gaps}>
      <p>Not tested:</p>
      <ul>
        {(isWhole ? gaps : gaps.slice(0, SHOWN_AT_FIRST)).map(({ area, reason }) => (
          <li key={area}>
            <b>{area}</b>
            {/* One reason may be all that the verdict has to say. */}
            {!rationale.includes(reason) && ` (${reason})`}
          </li>
        ))}
      </ul>
      {!isWhole && (
        <button type="button" className={styles.more} onClick={() => setIsWhole(true)}>
          and {gaps.length - SHOWN_AT_FIRST} more
        </button>
      )}
    </div>
  );
}
