// An edit of a plan that changes nothing would give the user a button without effect.
import { isRecord } from '@zorvanta/shared-types';

/**
 * Both the type of `action` and the check at run time come from this list, so a new action has to
 * be added only here.
 */
const EDIT_ACTIONS = ['update', 'add', 'remove'] as const;

export interface ProposalEdit {
  /** Counted from 1. */
  stepIndex: number;
  action: (typeof EDIT_ACTIONS)[number];
}

export const EMPTY_PROPOSAL_REJECTION_MESSAGE =
  'This propose_update carries no concrete edit, so its Apply button would change nothing. Do ONE of these instead: (a) call propose_update again with a real edit — stepIndex (1-based) + action (update/add/remove) + newStep/newSteps for update/add, or an `updates` array for a multi-step rework; or (b) if the user asked a question, or there is genuinely nothing to change in the plan, answer them directly in plain text. A tool call is no longer required for this turn.';

/** The edits that a model's `propose_update` really makes. */
export function effectiveProposalEdits(proposal: unknown): ProposalEdit[] {
  if (!isRecord(proposal)) return [];
  const { updates } = proposal;
  // An empty `updates` counts as absent, and the proposal itself is then the one candidate. With
  // entries in it, the outer fields are not looked at, even if none of the entries is valid.
  const edits = Array.isArray(updates) && updates.length > 0 ? updates : [proposal];
  return edits.filter(isEffectiveEdit).map(({ stepIndex, action }) => ({ stepIndex, action }));
}

function isEffectiveEdit(edit: unknown): edit is ProposalEdit {
  // `Number.isFinite` converts nothing, so the text "1" is refused.
  if (!isRecord(edit) || !Number.isFinite(edit.stepIndex)) return false;
  const { action, newStep, newSteps } = edit;
  if (!EDIT_ACTIONS.some(each => each === action)) return false;
  // A removal needs no content. The other actions need an object in `newStep` or at least one in
  // `newSteps`; a list of mere strings does not do.
  return action === 'remove' || isRecord(newStep) || (Array.isArray(newSteps) && newSteps.some(isRecord));
}
