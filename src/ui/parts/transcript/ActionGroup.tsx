import type { ChatMessage } from '@zorvanta/shared-types';
import type { ReactNode } from 'react';
import styles from './ActionGroup.module.css';
import { ActionGroupHeader, actionCount } from './ActionGroupHeader.tsx';
import { ActionRow } from './ActionRow.tsx';
import { splitTurnActions } from './splitTurnActions.ts';
import type { LiveAction } from './turnModel.ts';

export interface ActionGroupProps {
  actions: readonly LiveAction[];
  /** The message of each action, in the same order. */
  actionMessages: readonly ChatMessage[];
  currentAction?: LiveAction;
  isBusy?: boolean;
  /** Folds the group into one line. */
  hasAgentResponse: boolean;
  isExpanded: boolean;
  onToggleExpand: () => void;
  onScreenshotClick?: (message: ChatMessage) => void;
  /** Folds a running group as well. */
  collapseActiveActions?: boolean;
  /** For a group inside something that counts the actions and folds them itself. */
  hideCompletedHeader?: boolean;
  headerAction?: ReactNode;
}

export function ActionGroup(props: ActionGroupProps) {
  const { actions, isExpanded, headerAction, hideCompletedHeader = false } = props;
  const parts = splitTurnActions(props);

  const rows = (shown: readonly LiveAction[], from = 0) => (
    <ol className={styles.rows}>
      {shown.map((action, index) => (
        <ActionRow
          // biome-ignore lint/suspicious/noArrayIndexKey: so a running action's row becomes its recorded one.
          key={from + index}
          action={action}
          message={props.actionMessages[from + index]}
          onScreenshotClick={props.onScreenshotClick}
        />
      ))}
    </ol>
  );
  const header = (label: string, counted: readonly LiveAction[], showLoader = false) => (
    <ActionGroupHeader
      label={label}
      errorCount={counted.filter(({ status }) => status === 'error').length}
      isExpanded={isExpanded}
      onToggle={props.onToggleExpand}
      showLoader={showLoader}
      action={headerAction}
    />
  );

  if (!parts.isActiveTurn) {
    if (actions.length === 0) return null;
    return (
      <div>
        {!hideCompletedHeader && header(`${actionCount(actions.length)} completed`, actions)}
        {isExpanded && rows(actions)}
      </div>
    );
  }
  if (parts.collapseAllActiveActions) {
    const { collapsedActiveActions } = parts;
    if (collapsedActiveActions.length === 0) return null;
    return (
      <div>
        {!hideCompletedHeader && header(actionCount(collapsedActiveActions.length), actions, props.isBusy)}
        {isExpanded && rows(collapsedActiveActions)}
      </div>
    );
  }
  const { earlierActions, visibleActions } = parts;
  return (
    <div>
      {parts.hasEarlierActions
        ? header('Earlier actions', earlierActions)
        : headerAction && <div className={styles.headerAction}>{headerAction}</div>}
      {isExpanded && parts.hasEarlierActions && rows(earlierActions)}
      {rows(visibleActions, earlierActions.length)}
    </div>
  );
}
