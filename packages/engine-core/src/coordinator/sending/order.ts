// An agent on its way: as it is asked for, as it is sent out, and what became of the request.
import type { AreaIntent, ChatSession, ChildInfo } from '@zorvanta/shared-types';
import type { z } from 'zod';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { spawn_agent_schema } from '../../tools/coordinatorToolDefs.ts';

/** Label of the agent that only signs in for the others. An area may be called "Sign in", and is tested by somebody else. */
export const SIGNING_IN = 'Signing in';

export type SpawnArgs = z.infer<typeof spawn_agent_schema>;

export interface SpawnRequest {
  session: ChatSession;
  args: SpawnArgs;
  /** The Coordinator's loop, for the trace ids of what the child announces; 1 outside of one. */
  iteration?: number;
  /** The model's own calls are held against what was seen, and a repeated one is taken for a slip. */
  isModelCall?: boolean;
  /** The child goes on with what this one left behind, in the same browser. */
  resumes?: ChildState;
}

export type SpawnOutcome =
  /** There is no child. The reason is for the model, and for the user under "not tested". */
  | { kind: 'refused'; reason: string }
  /** Works in the background; its result comes by `pendingChildResults`. */
  | { kind: 'started'; child: ChildState }
  /** `child` holds the whole result. `halted`: the turn waits for the user, or cannot go on, for the reason given. */
  | { kind: 'ended'; child: ChildState; halted: boolean; haltReason?: string };

/** An Explorer as it is to be sent out. Everything was looked at, and nothing in here is a secret. */
export interface ExplorerOrder
  extends Pick<SpawnArgs, 'context' | 'max_iterations' | 'allowAuthStateMutation'> {
  session: ChatSession;
  label: string;
  prompt: string;
  intent: AreaIntent;
  background: boolean;
  iteration?: number;
  /** What the session cannot offer, and what the child does when it gets there. */
  wall?: string;
  /** The child goes on with what this one left behind, on the same page. */
  resumes?: ChildState;
  /** Of a model's own call. */
  key?: string;
}

/** Goes with everything that the chat hears of a child. */
export interface Sender {
  childAgent: ChildInfo;
  traceId: string;
}

/** Part of its turn. */
export interface EnteredChild {
  child: ChildState;
  sender: Sender;
}

/** How a child that goes on with another one's work finds its browser. */
export interface FoundBrowser {
  isOpen: boolean;
  /** Address of the page on which the other one stopped. */
  lastUrl?: string;
}

export interface ChildBrowser {
  sessionId: string;
  found?: FoundBrowser;
  /** Other children have worked in it, on other things. */
  isUsed?: boolean;
  /** They did so before the user named another address or mended something: its page may be of another app or version. */
  isElsewhere?: boolean;
  /** Who is signed in in it, as `IssueEvidence.account` has it. */
  account?: string;
}
