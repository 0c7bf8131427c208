/*
 * Shows the state of a step's account as a chip, and offers a button when the account is not
 * configured. The button opens the credential dialog for the account's role in this project. A
 * saved credential is only reported through onAdded; the chip changes when the parent passes a new
 * state.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CredentialModal } from '../account/CredentialModal.tsx';
import styles from './AccountState.module.css';
import type { StepAccountDisplay } from './accountOptions.ts';

/**
 * Needs an entry for each state that an account can have, since the chip looks its text up here.
 */
const LABELS = {
  configured: 'Configured',
  legacy_inferred: 'Named in the step',
  not_configured: 'Not configured',
};

interface AccountStateProps {
  account: StepAccountDisplay;
  projectId: string;
  onAdded: () => void;
}

/** Whether a step can sign in, and what to do when it cannot. */
export function AccountState({ account: { role, state }, projectId, onAdded }: AccountStateProps) {
  // Kept apart from the account's state, so the dialog stays until it asks to be closed, even if
  // the state turns to configured meanwhile.
  const [isAdding, setIsAdding] = useState(false);
  return (
    <span className={styles.account}>
      <span className={styles.chip} data-state={state}>
        {LABELS[state]}
      </span>
      {state === 'not_configured' && (
        <Button size="sm" onClick={() => setIsAdding(true)}>
          Add credential
        </Button>
      )}
      {isAdding && (
        <CredentialModal
          projectId={projectId}
          role={role}
          title={`Add the account "${role}"`}
          onClose={() => setIsAdding(false)}
          onSaved={onAdded}
        />
      )}
    </span>
  );
}
