import type { LiveAction } from './turnModel.ts';

/** So many actions of a running turn stay in view; the earlier ones fold. */
const VISIBLE_ACTIONS = 5;

interface TurnActions {
  actions: readonly LiveAction[];
  currentAction?: LiveAction;
  hasAgentResponse: boolean;
  collapseActiveActions?: boolean;
}

/** A turn is active until its agent has answered; then it folds into one line. */
export function splitTurnActions({
  actions,
  currentAction,
  hasAgentResponse,
  collapseActiveActions = false,
}: TurnActions) {
  const isActiveTurn = !hasAgentResponse;
  const activeActions = currentAction ? [...actions, currentAction] : [...actions];
  const collapseAllActiveActions = isActiveTurn && collapseActiveActions;
  const shown = isActiveTurn && !collapseAllActiveActions ? activeActions : [];
  const earlierCount = Math.max(0, shown.length - VISIBLE_ACTIONS);
  return {
    isActiveTurn,
    activeActions,
    collapseAllActiveActions,
    hasEarlierActions: earlierCount > 0,
    earlierActions: shown.slice(0, earlierCount),
    visibleActions: shown.slice(earlierCount),
    collapsedActiveActions: collapseAllActiveActions ? activeActions : [],
  };
}
