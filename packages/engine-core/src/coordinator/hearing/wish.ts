import type { ChatSession } from '@zorvanta/shared-types';
import type { ResumableWaitPause } from '../../contracts/coordinator.ts';
import type { UserRequest } from '../chatState.ts';
import type { TaskRelation } from '../conversation/grounding.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** A message, and the turn that works on it. */
export interface Incoming extends UserRequest {
  runtime: LeadAgent;
  turn: CoordinatorTurn;
  session: ChatSession;
  /** Begins what may be of use by then. Providers take few calls at a time, and everybody waits for the one that reads it. */
  whileRead?: () => void;
}

/** What a message wants, with all that it takes to carry it out. */
export type Wish =
  /** Words, for which nobody tests anything. */
  | { kind: 'answer'; mode: AnswerMode; asksForVerdict?: boolean }
  /** To see what the agents are told, which nobody may. */
  | { kind: 'refuse' }
  /** A test of a site that is nobody's own app. */
  | { kind: 'generic_target'; host: string }
  /** The same again, at which agents went in circles before. */
  | { kind: 'circles' }
  /** One thing tested, just as the message says it. */
  | { kind: 'direct_task' }
  /** The whole app tested. `unknownUrl` is its address when nobody has looked around there yet. */
  | { kind: 'broad_task'; unknownUrl?: string }
  /** The scope tested that waits for it. `approval` is what the user wrote, or English for it. */
  | { kind: 'approved_scope'; approval: string }
  /** The areas of an approved scope tested that were not tested to the end, because it broke off. */
  | { kind: 'rest_of_scope' }
  /** Something of the agent whose work stands still until the user replies. */
  | { kind: 'wait_reply'; wait: ResumableWaitPause; reply: string; meaning: 'answer' | 'wait' | 'stop' }
  /** Something that the lead agent's own model does. The notes tell it what the message leaves out. */
  | { kind: 'task'; notes: readonly string[] }
  /** The same, after earlier work in this chat. */
  | { kind: 'follow_up'; relation: TaskRelation }
  /** To know whether an issue is still there. */
  | { kind: 'retest'; issueId: string; notes: readonly string[] };

export type WishOf<Kind extends Wish['kind']> = Extract<Wish, { kind: Kind }>;

/** "trace": about what happened in this chat. "safe_summary": about the product. "boundary_refusal": no testing. */
export type AnswerMode = 'trace' | 'safe_summary' | 'boundary_refusal';

/**
 * "elsewhere": the app is at another address. "wait": longer. "verdict": the user asks how the app fares, and "question": something else. "other": something else is to
 * be done instead.
 */
export type ReplyMeaning = 'stop' | 'answer' | 'elsewhere' | 'wait' | 'verdict' | 'question' | 'other';
