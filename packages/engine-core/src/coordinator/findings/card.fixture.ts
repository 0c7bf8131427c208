// A turn whose agents have come back, and the card that follows.
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { issueFromCard } from '../../issues/issueFromCard.ts';
import { cardsOf } from '../chat/cards.ts';
import { newCoordinator } from '../coordinator.fixture.ts';
import { endedChild } from '../sending/child/child.fixture.ts';

export type Ended = Partial<ChildState> & Pick<ChildState, 'label'>;

/**
 * The state is spread last, so it wins over what endedChild sets: explorer('Search', {}, { status:
 * 'interrupted' }) is interrupted whatever its result says.
 */
export const explorer = (
  label: string,
  result: Partial<ExplorerResult> = {},
  state: Partial<ChildState> = {},
): Ended => ({ ...endedChild(label, result), ...state });

/**
 * Carries a run and no result, so turnWith files no issues for it. A test can tie a stored issue
 * to it through the run id, which is 'run-Login' for the label 'Login'.
 */
export const savedPlan = (label: string, status: 'passed' | 'failed' | 'error'): Ended => ({
  label,
  type: 'runner',
  run: { id: `run-${label}`, status, summary: `${label} ${status}` },
});

export async function turnWith(children: readonly Ended[], chat = newCoordinator()) {
  const end = await chat.beginTurn();
  const { turn } = chat.runtime;
  turn.lane = 'coordinator';
  for (const child of children) {
    const id = `child-${turn.childStates.size + 1}`;
    // Defaults come first and the id last: a child may replace the type or the times, but its id
    // stays the key that it is stored under.
    const ended: ChildState = {
      type: 'explorer',
      status: 'completed',
      background: true,
      startTime: 1,
      endTime: 2,
      ...child,
      id,
    };
    turn.childStates.set(id, ended);
    for (const issue of child.result?.issues ?? []) {
      const { issues } = chat.store;
      // A record that is already there is left alone, so a later turn on the same chat that finds
      // the same id keeps a status such as confirmed.
      if (!issues.has(issue.id))
        issues.set(issue.id, issueFromCard(issue, { projectId: 'p1', sessionId: 's1' }));
    }
  }
  return {
    chat,
    turn,
    end,
    /** What the model reads after it has presented its findings. */
    present: (data: unknown) =>
      chat.answerTo('present_checkpoint', { type: 'findings', title: 'Result', data }),
  };
}

export const findingsIn = ({ store }: ReturnType<typeof newCoordinator>): FindingsMessageArgs[] =>
  cardsOf(store.messages, 'findings');

/** What a model sends that sees no problem anywhere. */
export const allFine = (...areas: string[]) => ({
  tested_areas: areas.map(name => ({ name, status: 'clean' })),
  verdict: { recommendation: 'ship', rationale: 'All fine.', not_tested: [] },
});
