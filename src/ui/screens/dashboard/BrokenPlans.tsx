/*
 * Draws the verdict on all plans, then a row for each broken one with the time, the step and the
 * reason. The functions of the dashboard model pick the broken and the unproven plans out of the
 * histories, and the component words the result and cuts the list. It starts with five rows at
 * most, and once the button has shown the rest they stay for as long as the component is mounted.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { ListRow, RowList } from '../../kit/ListRow.tsx';
import { RunMark } from '../../parts/run/RunMark.tsx';
import type { Breakage } from '../../parts/run/runHistory.ts';
import { whyItFailed } from '../../parts/run/runOutcome.ts';
import styles from './dashboard.module.css';
import { type BrokenPlan, brokenPlans, type PlanHistory, unprovenPlans } from './dashboardModel.ts';
import type { DashboardPaths } from './dashboardPaths.ts';
import { count, momentInWords } from './dayWords.ts';

/** So many leave room for the days below them. */
const SHOWN_AT_FIRST = 5;

interface BrokenPlansProps {
  /** With the last verdict of each plan, however old it is. */
  histories: readonly PlanHistory[];
  plans: readonly TestPlanRecord[];
  now: number;
  paths: DashboardPaths;
}

/** The answer to what most people come for: which plans broke, when, and in which step. */
export function BrokenPlans({ histories, plans, now, paths }: BrokenPlansProps) {
  const [showsAll, setShowsAll] = useState(false);
  const broken = brokenPlans(histories);
  const hasVerdict = histories.some(({ lastVerdict }) => lastVerdict);
  const unproven = unprovenPlans(histories, plans).length;
  // Without a single verdict there is nothing to claim, yet the heading below would say that no
  // plan is broken.
  if (!hasVerdict) return null;
  // With 7 broken plans 5 are shown and the button offers 2 more, while the heading counts all 7.
  const shown = showsAll ? broken : broken.slice(0, SHOWN_AT_FIRST);
  // The mark can be more careful than the heading: with nothing broken but 2 plans unproven it is
  // the stopped one, and a line below qualifies the good news. Screen readers skip the mark, since
  // the heading has the words.
  return (
    <section aria-labelledby="broken-plans" className={styles.broken}>
      <h2 id="broken-plans" className={styles.verdict}>
        <span aria-hidden>
          <RunMark mark={broken.length > 0 ? 'failed' : unproven > 0 ? 'stopped' : 'passed'} size={26} />
        </span>
        {broken.length === 0 && 'No test plan is broken'}
        {broken.length === 1 && '1 test plan is broken'}
        {broken.length > 1 && `${broken.length} test plans are broken`}
      </h2>
      {broken.length === 0 && unproven > 0 && (
        <p className={styles.quiet}>
          But {unproven} of {count(plans.length, 'test plan')} {unproven === 1 ? 'has' : 'have'} not passed as{' '}
          {unproven === 1 ? 'it is' : 'they are'} now, or only with warnings.
        </p>
      )}
      {shown.length > 0 && (
        <RowList ariaLabel="Broken test plans">
          {shown.map(plan => (
            <ListRow
              key={plan.planId}
              testId={`broken-plan-${plan.planId}`}
              title={plan.title}
              to={paths.run?.(plan.broken.newest.run)}
              facts={[
                <strong key="when">{whenItBroke(plan, now)}</strong>,
                !plan.broken.lastPass && 'no pass is known',
              ]}
            >
              <WhatBroke {...plan.broken} />
            </ListRow>
          ))}
        </RowList>
      )}
      {shown.length < broken.length && (
        <Button size="sm" variant="ghost" onClick={() => setShowsAll(true)}>
          Show {count(broken.length - shown.length, 'more broken plan')}
        </Button>
      )}
    </section>
  );
}

/** The step, and what was wrong with it. */
function WhatBroke({ newest: { run }, failedSteps: [step] }: Breakage) {
  // Either half may be absent. The first failed step is undefined when the list is empty, and the
  // dash appears only between two parts.
  const reason = whyItFailed(run, step);
  if (!step && !reason) return null;
  return (
    <span className={styles.step}>
      {step && <b>{step}</b>}
      {step && reason && ' — '}
      {reason}
    </span>
  );
}

/**
 * "Broke" needs a known pass before the failure. Without one the same moment is worded as "Fails
 * since", which leaves open what came earlier.
 */
function whenItBroke({ broken: { since, lastPass } }: BrokenPlan, now: number): string {
  const moment = momentInWords(since.run.createdAt, now);
  return lastPass ? `Broke ${moment}` : `Fails since ${moment}`;
}
