/*
 * Reads the proposals of the project once the chat is mounted and shows the first few as rows. A
 * click puts the prompt into the stored draft, records which proposal was taken and moves the
 * focus to the message box; sending is left to the user. Nothing is drawn while the list is empty,
 * which is also the case after a failed read.
 */
import {
  appStore,
  changeChatDraftAction,
  clearDraftFlagAction,
  readProposals,
  takeUpProposal,
  trackEvent,
} from '@zorvanta/platform';
import type { SmartAction } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { useCardChat } from '../../parts/transcript/cardChat.ts';
import styles from './ChatProposals.module.css';
import { SuggestionRow } from './panels/SuggestionRow.tsx';

/**
 * Further proposals are dropped before they reach the state, so `isOther` does not know their
 * prompts either.
 */
const MOST = 3;

/** What could be tested next, by the latest test of the project. A click only writes it into the message box. */
export function ChatProposals() {
  const { projectId, sessionId, focusMessageBox } = useCardChat();
  const [proposals, setProposals] = useState<readonly SmartAction[]>([]);
  useEffect(() => {
    // Keeps a late answer from being shown after the component is gone or the project has changed.
    let isWanted = true;
    readProposals(projectId).then(
      found => isWanted && setProposals(found.slice(0, MOST)),
      error => console.warn('[chat] The proposals could not be read:', error),
    );
    return () => {
      isWanted = false;
    };
  }, [projectId]);

  const take = (proposal: SmartAction, index: number) => {
    const { prompt, entryId, kind } = proposal;
    // True for text the user wrote. Blank text and the untouched prompt of a shown proposal are
    // not worth keeping, so trying one row after another replaces the prompt instead of piling
    // them up. A prompt that was edited counts as the user's own.
    const isOther = (text: string) => text.trim() !== '' && !proposals.some(each => each.prompt === text);
    appStore.set(changeChatDraftAction, {
      sessionId,
      // With "Use a new account" in the box, a click gives that text, an empty line and the
      // prompt. The rest of the draft, such as attachments, stays.
      change: ({ text, ...draft }) => ({ ...draft, text: isOther(text) ? `${text}\n\n${prompt}` : prompt }),
    });
    appStore.set(clearDraftFlagAction, { projectId, sessionId });
    takeUpProposal(sessionId, proposal);
    // `index` counts from 0 here, while the row is given `index + 1`.
    trackEvent('smart_action_clicked', sessionId, { placement: 'welcome', kind, entry_id: entryId, index });
    focusMessageBox();
  };
  if (proposals.length === 0) return null;
  return (
    <section aria-label="What could be tested next" className={classNames('page-col', styles.proposals)}>
      {proposals.map((proposal, index) => (
        <SuggestionRow
          key={`${proposal.kind} ${proposal.prompt}`}
          index={index + 1}
          hideIndex
          label={proposal.label}
          description={proposal.why}
          onClick={() => take(proposal, index)}
        />
      ))}
    </section>
  );
}
