import type { AttachmentMeta, ChatMessage, RevealedFact, SessionPauseState } from '@zorvanta/shared-types';
import type { JudgedAccount, TypedAccount } from '../accounts/typedAccounts.ts';
import type { ScopeCheckpointData } from '../contracts/checkpoints.ts';
import type { ResumableWaitPause, UnfinishedWork } from '../contracts/coordinator.ts';
import { createMemoryWritebackState } from '../memory/memoryWriteGate.ts';
import type { Said } from './turn.ts';

/** A message of the user, which stands in the chat already. */
export interface UserRequest {
  text: string;
  messageId?: string;
  attachments: readonly AttachmentMeta[];
  /** The journal entry behind the suggested action that the user sent. */
  smartActionEntryId?: string;
  /** It is the task of an earlier message, whose obstacle is gone now. */
  isRepeated?: boolean;
  /** What an earlier task was stopped by. The message may be about that alone. */
  halted?: SessionPauseState;
  /** Of other sites than the one that is tested. The user may want to test there. */
  otherAddresses?: readonly string[];
}

export interface JudgedMessage {
  /** Empty for a file. */
  id: string;
  accounts: readonly JudgedAccount[];
  /** Nobody knows them yet, and so nobody reads the message. */
  isUnread?: true;
  /** The model has been asked, and all who need to know wait for the same answer. */
  reading?: Promise<void>;
}

export interface HeldAccount {
  secret: string;
  /** Others may have written it: what the user stores under that name is right. */
  isOfFile: boolean;
}

/** What a child has found out about the places that it was sent to. */
export interface LedgerFact extends RevealedFact {
  childLabel: string;
  scope: readonly string[];
}

/** What a chat's lead agent remembers from one turn to the next. What must outlive the application is stored besides. */
export class ChatState {
  turnIndex = 0;
  /** So many of the newest messages tell enough of the chat, which may have thousands. */
  messagesToRead = 100;
  /** All that the user has written before the latest turn. */
  userMessages: readonly (ChatMessage & Said)[] | undefined;
  /** Number of this agent's latest child. */
  childCounter = 0;
  /** The highest number of a child that the chat had before this agent was there. */
  earlierChildren: Promise<number> | undefined;
  /** The user has written on while an earlier message was worked on, and no turn has come to its end since. */
  isInterrupted = false;
  /** No turn has come to its end since somebody took up what the user wants now. */
  isRequestOpen = false;
  /** Messages in the chat whose accounts, addresses and files nobody has taken up: the user may write on before. */
  readonly newRequests = new Set<UserRequest>();
  /** Files that the user attached last. */
  attachments: readonly AttachmentMeta[] = [];
  /** They count again when the user takes the later ones back. */
  readonly earlierAttachments: AttachmentMeta[] = [];

  /** The scope that waits for the user's approval. Never the object that the chat message holds. */
  pendingScope: ScopeCheckpointData | undefined;
  scopeCheckpointPresented = false;
  /** A child's work stands still until the user replies. */
  wait: ResumableWaitPause | undefined;
  /** As the session keeps it. */
  unfinished: UnfinishedWork | undefined;

  /** Plans as the model has read them last, by id: the user may have changed them since. */
  readonly readPlans = new Map<string, string>();
  readonly revealedFacts: LedgerFact[] = [];
  /** Where the last child in the shared browser was sent: the app's address, or another place in which it is tested. */
  sharedBrowserApp: string | undefined;
  /** Addresses of the app that children's browsers really visited. */
  readonly observedUrls = new Set<string>();
  /** What the user typed into the chat, with the names under which the project keeps it. Shown nowhere else. */
  readonly typedSecrets = new Map<string, string>();
  /** What is known of the passwords in the user's messages, by their texts. Other words than these are no secrets. */
  readonly judgedMessages = new Map<string, JudgedMessage>();
  /** What looked like a password, and is the name of an account. */
  readonly accountNames = new Set<string>();
  /** Messages whose account is not stored yet, or could not be. The next turn tries again. */
  readonly unstoredAccounts = new Set<string>();
  /** Their passwords by name. Until they are stored, agents get them from here. */
  readonly heldAccounts = new Map<string, HeldAccount>();
  /** Names of accounts for other apps than the one under test. Known as long as what was `asked` is the same. */
  foreignAccounts: { asked: string; names: ReadonlySet<string> } | undefined;
  /** What the server asks for before it shows any page. It gets it as soon as it is clear where the app is. */
  serverSignIn: Pick<TypedAccount, 'login' | 'secret'> | undefined;

  /** The user wants a saved plan, an issue or a note changed, and was asked something first. */
  isChangeOpen = false;

  // Guardrails.
  structuralLoopBlocks = 0;
  genericTargetOverridden = false;
  /** Network failures of children, by host. */
  readonly timeoutsByHost = new Map<string, number>();

  memoryWritebackEnabled = false;
  readonly memoryWriteback = createMemoryWritebackState();
}
