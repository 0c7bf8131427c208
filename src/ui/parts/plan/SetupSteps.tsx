/*
 * Folds the setup steps at the start of a plan into one toggle line, with the accounts they need
 * below it. The fold is local state and starts closed, while the account lines stay visible either
 * way. Probe steps are neither counted nor listed, but a probe that is running still puts the
 * spinner on the closed line.
 */
import { type PlanStep, type ProjectFileRecord, textWithInput } from '@zorvanta/shared-types';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { AccountState } from './AccountState.tsx';
import { FileChipsText } from './FileChipsText.tsx';
import styles from './PlanSteps.module.css';
import { type ShownMark, StepMark } from './StepMark.tsx';
import type { LoadedAccounts } from './useAccountOptions.ts';

interface SetupStepsProps {
  /**
   * Has to begin with the plan's first step, because an index in here is used as the place in the
   * whole plan. Places are taken before probes are dropped: with a probe at 0 and a login at 1,
   * the login is numbered 2.
   */
  steps: readonly PlanStep[];
  projectId: string;
  projectFiles?: readonly ProjectFileRecord[];
  accounts: LoadedAccounts;
  markAt: (place: number) => ShownMark;
}

/** The way to the first real step: one line, and whom the plan signs in as. */
export function SetupSteps({ steps, projectId, projectFiles, accounts, markAt }: SetupStepsProps) {
  const [isOpen, setIsOpen] = useState(false);
  // A probe only looks whether somebody is signed in already.
  const done = steps.flatMap((step, place) => (step.authRole === 'probe' ? [] : [{ step, place }]));
  return (
    <div className={styles.setup}>
      <button
        type="button"
        className={styles.setupToggle}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <ChevronRight size={14} className={styles.chevron} />
        <span>
          Setup{' '}
          <span className={styles.quiet}>
            · {done.length} {done.length === 1 ? 'step' : 'steps'}, sign-in skipped when already signed in
          </span>
        </span>
        {!isOpen && steps.some((_, place) => markAt(place) === 'running') && <StepMark state="running" />}
      </button>
      {isOpen && (
        <ol className={styles.steps}>
          {done.map(({ step, place }) => (
            <li key={place} className={styles.step}>
              <StepMark state={markAt(place)} />
              <span className={styles.number}>{place + 1}.</span>
              <span className={styles.text}>
                <FileChipsText text={textWithInput(step)} fileAssets={step.fileAssets} files={projectFiles} />
              </span>
            </li>
          ))}
        </ol>
      )}
      {done.map(({ step, place }) => {
        // Undefined for a step that signs in nobody, which then gets no line. Two logins give two
        // lines, even for the same role.
        const account = accounts.resolveStep(step);
        return (
          account && (
            <p key={place} className={styles.role}>
              Account role: {account.role}
              <AccountState account={account} projectId={projectId} onAdded={accounts.reload} />
            </p>
          )
        );
      })}
    </div>
  );
}
