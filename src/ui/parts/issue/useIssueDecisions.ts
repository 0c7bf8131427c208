import { isOfDefect, issueFromCard, type ReportedIssue, settlesSighting } from '@zorvanta/engine-core';
import {
  appStore,
  decideOnIssue,
  decisionsUnderWayAtom,
  dismissedIssuesAtom,
  type IssueDecision,
  type IssueDecisions,
  issuesAtom,
  type ListedIssue,
  loadIssuesAction,
  resolvedIssuesAtom,
  showToast,
  trackEvent,
} from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useChatPlace } from '../transcript/cardChat.ts';

/** "listed": confirmed elsewhere, so this card has nothing to take back. */
export type IssueState = IssueDecision | 'listed' | 'resolved' | undefined;

interface Click {
  now?: IssueDecision;
}

/** By project: when a card last had the lists read. */
const listedAt = new Map<string, number>();

/** What has become of a card's issues, and how the user decides on them. */
export function useIssueDecisions(
  message: ChatMessage,
  source: 'chat' | 'checkpoint_card' | 'task_result_card',
) {
  const chat = useChatPlace();
  const { projectId, sessionId } = chat;
  const confirmed = useAtomValue(issuesAtom)[projectId];
  const resolved = useAtomValue(resolvedIssuesAtom)[projectId];
  const dismissed = useAtomValue(dismissedIssuesAtom)[projectId];
  // A decision in this window begins one of the lists by itself. When they were read, there are all.
  const isListed = confirmed !== undefined && resolved !== undefined && dismissed !== undefined;
  const { timestamp } = message;
  useEffect(() => {
    // Others may have settled an issue, and agents have met it again since: that it was listed tells nothing then.
    if (isListed && timestamp <= (listedAt.get(projectId) ?? 0)) return;
    listedAt.set(projectId, Date.now());
    appStore.set(loadIssuesAction, projectId).catch(() => {});
  }, [isListed, projectId, timestamp]);

  const { issueDecisions = {}, confirmedHere = [] } = (message.actionArgs ?? {}) as IssueDecisions;
  const [clicks, setClicks] = useState<ReadonlyMap<string, Click>>(new Map());
  const findCopy = useMemo(() => {
    // What was seen again after it had been settled is news.
    const settled = [...(dismissed ?? []), ...(resolved ?? [])].filter(each =>
      settlesSighting(each, timestamp),
    );
    const known = [...(confirmed ?? []), ...settled];
    const found = new Map<string, ListedIssue | undefined>();
    return (issue: ReportedIssue) => {
      if (!found.has(issue.id))
        found.set(
          issue.id,
          known.find(each => isOfDefect(issue, each)),
        );
      return found.get(issue.id);
    };
  }, [confirmed, resolved, dismissed, timestamp]);
  const stateOf = (issue: ReportedIssue): IssueState => {
    const { id } = issue;
    const click = clicks.get(id);
    if (click) return click.now;
    if (resolved?.some(each => each.id === id)) return 'resolved';
    // Another card may show the same issue, and the list of issues can drop it: what is listed is confirmed.
    const isConfirmed = confirmed?.some(each => each.id === id);
    const decision = issueDecisions[id];
    if (isConfirmed || (decision === 'confirmed' && !isListed)) {
      return confirmedHere.includes(id) ? 'confirmed' : 'listed';
    }
    // Another chat may have met the same defect, and has an issue of its own for it.
    const copy = findCopy(issue);
    if (copy) return copy.status === 'confirmed' ? 'listed' : (copy.status as 'dismissed' | 'resolved');
    // Another card of the chat may have taken it back.
    return isListed || decision === 'confirmed' ? undefined : decision;
  };

  /** One after the other, or an "Undo" could overtake what it takes back. */
  const saving = useRef(Promise.resolve());
  const settle = (issue: ReportedIssue, now?: IssueDecision) => {
    const state = stateOf(issue);
    const before = state === 'resolved' || state === 'listed' ? undefined : state;
    const click: Click = { now };
    setClicks(all => new Map(all).set(issue.id, click));
    appStore.set(decisionsUnderWayAtom, count => count + 1);
    saving.current = saving.current.then(async () => {
      try {
        await decideOnIssue(message, issueFromCard(issue, chat), { before, now });
        if (now === 'confirmed') {
          trackEvent('issue_saved', sessionId, { issue_id: issue.id, severity: issue.severity, source });
        }
      } catch (error) {
        console.error('[findings] A decision was not stored:', error);
        showToast(appStore, `Couldn't save what you decided on "${issue.title}"`, { kind: 'error' });
      }
      appStore.set(decisionsUnderWayAtom, count => count - 1);
      setClicks(all => {
        const others = new Map(all);
        if (all.get(issue.id) === click) others.delete(issue.id);
        return others;
      });
    });
  };
  return { stateOf, settle };
}
