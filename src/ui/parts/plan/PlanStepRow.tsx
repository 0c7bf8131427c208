/*
 * Draws one step of a plan as a list item: its mark, its number, its words, and what a run had to
 * say against it. The caller decides the mark and passes it as `state`; the row derives from it
 * whether failures and a screenshot belong below the text. Account lookups go through `accounts`,
 * and a click on the picture only reports an index into `screenshots`, so the gallery is the
 * caller's. `FAILED_STEP` selects rows by the class and `data-result` set here, so those must
 * change together.
 */
import {
  isCheckAlone,
  type PlanStep,
  type ProjectFileRecord,
  type TestPlanV2StepResult,
  textWithInput,
  typedCredentialRole,
} from '@zorvanta/shared-types';
import { classNames } from '../../kit/classNames.ts';
import { AccountState } from './AccountState.tsx';
import { CriteriaList } from './CriteriaList.tsx';
import { FileChipsText } from './FileChipsText.tsx';
import styles from './PlanSteps.module.css';
import { StepFailures } from './StepFailures.tsx';
import { type ShownMark, StepMark } from './StepMark.tsx';
import { StepPicture } from './StepPicture.tsx';
import { type StepScreenshot, stepScreenshotIndex } from './stepPictures.ts';
import { isRewritten } from './stepResults.ts';
import type { LoadedAccounts } from './useAccountOptions.ts';

interface PlanStepRowProps {
  step: PlanStep;
  /** In the whole plan, from 0. */
  place: number;
  projectId: string;
  projectFiles?: readonly ProjectFileRecord[];
  accounts: LoadedAccounts;
  state: ShownMark;
  result?: TestPlanV2StepResult;
  screenshots: readonly StepScreenshot[];
  onShowScreenshot: (index: number) => void;
}

export function PlanStepRow(props: PlanStepRowProps) {
  const { step, place, projectId, accounts, state, result, screenshots } = props;
  const { criteria = [] } = step;
  // A `verify` step without criteria is drawn like any other step, with no empty list below it.
  const isCheck = step.type === 'verify' && criteria.length > 0;
  const account = accounts.resolveStep(step);
  // The mark counts, not the result alone: when a run is at the step again, `state` is "running"
  // and the old failures are left out.
  const hasFailed = result && (state === 'failed' || state === 'warning');
  // Nobody has tried what it says now. What went wrong before stays in view.
  const isOutdated = hasFailed && result.step !== undefined && isRewritten(result.step, step);
  // The lookup takes the number from 1, while `place` counts from 0. The -1 for no picture is what
  // the `screenshot >= 0` check below relies on before it indexes the array.
  const screenshot = hasFailed ? stepScreenshotIndex(screenshots, result, step.text, place + 1) : -1;
  return (
    <li
      // Where `FailedStepButton` leads to.
      tabIndex={hasFailed ? -1 : undefined}
      className={classNames(styles.step, isCheck && styles.check)}
      data-type={step.type}
      data-result={state}
    >
      <StepMark state={isOutdated ? 'none' : state} />
      <span className={styles.number}>{place + 1}.</span>
      <div className={styles.words}>
        {!isCheckAlone(step) && (
          <span className={styles.text}>
            {step.authRole === 'login' ? (
              signInTitle(account?.role ?? typedCredentialRole(step))
            ) : (
              <FileChipsText
                text={textWithInput(step)}
                fileAssets={step.fileAssets}
                files={props.projectFiles}
              />
            )}
          </span>
        )}
        {account && <AccountState account={account} projectId={projectId} onAdded={accounts.reload} />}
        {isCheck && <CriteriaList criteria={criteria} result={result} />}
        {hasFailed && <StepFailures result={result} isOutdated={isOutdated} />}
        {screenshot >= 0 && (
          <StepPicture
            screenshot={screenshots[screenshot]!}
            stepNumber={place + 1}
            judgedId={result?.evidence?.screenshotId}
            onOpen={() => props.onShowScreenshot(screenshot)}
          />
        )}
      </div>
    </li>
  );
}

/** Matches the rows of steps that a run has failed. */
export const FAILED_STEP = `.${styles.step}[data-result="failed"]`;

/**
 * The role is null when neither the accounts nor the step itself name one, which leaves the plain
 * "Setup · Sign in".
 */
const signInTitle = (role: string | null): string =>
  role ? `Setup · Switch account → ${role}` : 'Setup · Sign in';
