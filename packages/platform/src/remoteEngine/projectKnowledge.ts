// What an engine is told of the project besides the chat. It hears of that with its session only, so whatever the user changes
// later needs a new one.
import {
  type ChatMessage,
  type ChatSession,
  credentialNameKey,
  type IssueRecord,
  type ProjectMemoryItem,
} from '@zorvanta/shared-types';
import type { IssueDecisions } from '../chats/messages/decisions.ts';
import { waitsForReply } from '../chats/messages/waiting.ts';
import { signOf } from '../projects/written.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';

type ChatOfProject = Pick<ChatSession, 'id' | 'projectId'>;

export interface ProjectKnowledge {
  notes: readonly ProjectMemoryItem[];
  confirmed: readonly IssueRecord[];
  /** The names of all test accounts, also of those that the team shares. */
  accounts: readonly string[];
  /** Those of the chat tell what the user has dismissed. */
  messages: readonly ChatMessage[];
}

export const readNotes = (projectId: string): Promise<ProjectMemoryItem[]> =>
  getPlatform().data.memory.list({ projectId });

export const readConfirmed = (projectId: string): Promise<IssueRecord[]> =>
  getPlatform().data.issues.list({ projectId, status: 'confirmed' });

async function readAccounts(projectId: string): Promise<string[]> {
  const accounts = await getPlatform().data.credentials.list({ projectId });
  return accounts.map(({ name }) => name);
}

export const readChat = (sessionId: string): Promise<ChatMessage[]> =>
  chatRepo.listMessages(sessionId, { withOutlines: false });

export async function signsOf(
  projectId: string,
  { notes = [], confirmed = [], accounts = [], messages = [] }: Partial<ProjectKnowledge>,
): Promise<string[]> {
  const dismissed = messages.flatMap(({ actionArgs }) =>
    Object.entries((actionArgs as IssueDecisions | undefined)?.issueDecisions ?? {})
      .filter(([, decision]) => decision === 'dismissed')
      .map(([id]) => [id, 'dismissed']),
  );
  const facts = [
    ...notes.map(({ id, text, category }) => [id, text, category]),
    ...confirmed.map(({ id, severity, title }) => [id, severity, title]),
    ...accounts.map(name => [credentialNameKey(name), 'account']),
    ...dismissed,
  ];
  return [...new Set(await Promise.all(facts.map(fact => signOf(projectId, JSON.stringify(fact)))))];
}

/**
 * Whether the user has changed what the engine was told. Not while its agent waits for a reply: what it wants to know, and
 * why, would be lost with its session, and that is worse than a note that comes a message later. Never fails.
 */
export async function hasNewsForEngine({ id, projectId }: ChatOfProject): Promise<boolean> {
  try {
    const [session, notes, confirmed, accounts, messages] = await Promise.all([
      chatRepo.getSession(id),
      readNotes(projectId),
      readConfirmed(projectId),
      readAccounts(projectId),
      readChat(id),
    ]);
    if (waitsForReply(messages)) return false;
    // New accounts are brought to it with each message, but none is taken away.
    const brought = await signsOf(projectId, { accounts });
    const told = new Set([...(session?.toldToEngine ?? []), ...brought]);
    const signs = await signsOf(projectId, { notes, confirmed, accounts, messages });
    return signs.length !== told.size || signs.some(sign => !told.has(sign));
  } catch {
    return false;
  }
}

/** After a turn: notes that its agents have written need no new session, nor do the accounts that it has got. Never fails. */
export async function noteLearned({ id, projectId }: ChatOfProject): Promise<void> {
  try {
    const [session, notes, accounts, messages] = await Promise.all([
      chatRepo.getSession(id),
      readNotes(projectId),
      readAccounts(projectId),
      readChat(id),
    ]);
    const isOfAgents = (note: ProjectMemoryItem) =>
      note.source !== 'user' || messages.some(message => holdsNote(message, note));
    const learned = { notes: notes.filter(isOfAgents), accounts };
    const told = new Set(session?.toldToEngine);
    const news = (await signsOf(projectId, learned)).filter(sign => !told.has(sign));
    if (news.length > 0) await chatRepo.updateSessionFields(id, { toldToEngine: [...told, ...news] });
  } catch (error) {
    console.warn('[remoteEngine] What the agents have learned is told to them once more:', error);
  }
}

/** What the user says in the chat, agents note in the user's name. */
const holdsNote = ({ role, text, actionArgs }: ChatMessage, note: ProjectMemoryItem): boolean =>
  role === 'user' ? text?.includes(note.text) === true : actionArgs?.keptNote === note.id;
