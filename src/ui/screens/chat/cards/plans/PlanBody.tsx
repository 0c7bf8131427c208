/*
 * Lists one plan as numbered rows under its area and address, with what to skip at the end. A plan
 * with a focus shows its goals, any other its steps with what each should lead to. Rows are known
 * by their index alone, since the same text may occur twice.
 */
import { classNames } from '../../../../kit/classNames.ts';
import styles from './PlanBody.module.css';
import { hasFocus, type PlanCheckpointData } from './planData.ts';

interface PlanBodyProps {
  plan: PlanCheckpointData;
  /** Places that have just come into the plan. */
  fresh?: readonly number[];
}

export function PlanBody({ plan, fresh = [] }: PlanBodyProps) {
  const { area, url, focus = [], skip, steps } = plan;
  // Places count from zero in whichever list is shown, so `fresh` of `[1]` marks the second row.
  const rowClass = (place: number) => classNames(styles.row, fresh.includes(place) && styles.fresh);
  return (
    <div className={styles.plan}>
      {area && <h3 className={styles.area}>{area}</h3>}
      {url && <p className={styles.url}>{url}</p>}
      <ol className={styles.rows}>
        {hasFocus(plan)
          ? focus.map((goal, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a goal may stand there twice.
              <li key={place} className={rowClass(place)}>
                {goal}
              </li>
            ))
          : steps.map(({ action, expected }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: and so may a step.
              <li key={place} className={rowClass(place)}>
                {action}
                {expected && <span className={styles.expected}>→ {expected}</span>}
              </li>
            ))}
      </ol>
      {skip && <p className={styles.skip}>Skip: {skip}</p>}
    </div>
  );
}
