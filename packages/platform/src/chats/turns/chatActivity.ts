// What the agents of all chats are doing right now, whichever chat is on the screen.
import type { ActionProgress } from '@zorvanta/engine-core';
import { atom } from 'jotai';
import { atomPerKey } from '../../state/atomPerKey.ts';
import { cardNameOf } from '../messages/cards.ts';
import type { ChatAgentEvents } from './chatAgent.ts';

/** Stands for the lead agent where child agents have their ids. */
export const LEAD_AGENT = '';

export interface ChatActivity {
  isRunning: boolean;
  /** When the agents at work began. What started before and never ended was cut off with an earlier window. */
  since?: number;
  /** By agent: the action that it is at, until its record is in the chat. */
  actions: Readonly<Record<string, ActionProgress | undefined>>;
}

export const IDLE: ChatActivity = { isRunning: false, actions: {} };

export const chatActivityOf = atomPerKey((_sessionId: string) => atom(IDLE));

/** The first agent of all has to wait for its browser, which takes a minute or more. */
export const browserInstallingAtom = atom(false);

/** What agents wait for when their models do not answer. They go on by themselves. */
export const modelWaitAtom = atom<string | undefined>(undefined);

export type ActivityNews = {
  [Name in 'action:progress' | 'message:added' | 'session:status-changed']: {
    type: Name;
    event: ChatAgentEvents[Name];
  };
}['action:progress' | 'message:added' | 'session:status-changed'];

export function nextActivity(activity: ChatActivity, { type, event }: ActivityNews): ChatActivity {
  switch (type) {
    case 'session:status-changed':
      if (event.status !== 'running') return IDLE;
      return { isRunning: true, since: activity.since ?? Date.now(), actions: {} };
    case 'action:progress': {
      const { action, childAgent } = event;
      const agent = childAgent?.id ?? LEAD_AGENT;
      const hasEnded = action.status === 'completed' || action.status === 'error';
      // Its record was faster, and shows it already.
      if (hasEnded && activity.actions[agent]?.stepIndex !== action.stepIndex) return activity;
      return {
        ...activity,
        // After a card, too, some agents go on.
        isRunning: activity.isRunning || action.status === 'started',
        actions: { ...activity.actions, [agent]: action },
      };
    }
    case 'message:added': {
      // What the agent still puts away after its findings is no work that anybody could want to stop.
      if (cardNameOf(event.message) === 'findings') return IDLE;
      const { actionName, role } = event.message;
      const agent = (event.childAgent ?? event.message.childAgent)?.id ?? LEAD_AGENT;
      const action = activity.actions[agent];
      // An action that failed may never be recorded, and shows until its agent goes on.
      if (!action || (actionName !== action.actionName && role !== 'model')) return activity;
      return { ...activity, actions: { ...activity.actions, [agent]: undefined } };
    }
  }
}
