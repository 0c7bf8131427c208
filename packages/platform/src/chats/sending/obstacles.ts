// What keeps a message from agents that work elsewhere.
import { classifyHost, ensureUrlProtocol } from '@zorvanta/engine-core';
import { type ChatMessage, type ChatSession, newId } from '@zorvanta/shared-types';
import { llmAccessService } from '../../llm/llmAccess.ts';
import { findProject } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';
import { chatNotes } from '../messages/chatNotes.ts';
import type { ChatDraft } from './chatDrafts.ts';

type Obstacle = Pick<ChatMessage, 'actionName' | 'text'>;

/** They would look at their own machine, and find nothing or another application there. */
const OWN_MACHINE =
  /(?<![\w.@-])(?:https?:\/\/)?(?:localhost|127(?:\.\d{1,3}){3}|0\.0\.0\.0|\[::1\]|::1)(?::\d+)?(?=[/\s]|$)/i;

/**
 * The page test compares against these words literally, so a new wording has to be made there too.
 */
export const DESKTOP_ONLY = 'Localhost testing requires the desktop app.';

/**
 * A missing or unparsable address yields no hostname, so the lookup falls back to an empty string,
 * which is not in the list: it counts as elsewhere and blocks nothing.
 */
export function isOnOwnMachine(address: string | null | undefined): boolean {
  const { hostname } = URL.parse(ensureUrlProtocol(address ?? '')) ?? {};
  return ['localhost', 'loopback', 'unspecified'].includes((hostname && classifyHost(hostname)) || '');
}

/**
 * Addresses come before the grant, so a message that meets both obstacles is told about its
 * address.
 */
export async function obstacleTo(
  text: string,
  { projectId, config }: Pick<ChatSession, 'projectId' | 'config'>,
): Promise<Obstacle | undefined> {
  // The project is looked up only if the chat's own URL is harmless. A failed lookup counts as no
  // default URL, so it does not hold the message back.
  const isOutOfReach = async () =>
    isOnOwnMachine(config.initialUrl) ||
    isOnOwnMachine((await findProject(projectId).catch(() => null))?.defaultUrl);
  if (OWN_MACHINE.test(text) || (await isOutOfReach())) {
    return { actionName: 'localhost_blocked', text: DESKTOP_ONLY };
  }
  if (await llmAccessService.hasLostGrant()) {
    const words = 'Connection issue — please refresh the page and try again.';
    return { actionName: 'web_llm_connection_issue', text: words };
  }
  return undefined;
}

/** Puts a message into its chat, and below it why no agent answers. */
export async function answerUnsent(
  sessionId: string,
  { text, attachments, timestamp }: ChatDraft & { timestamp: number },
  obstacle: Obstacle,
): Promise<void> {
  const request: ChatMessage = { id: newId('msg'), sessionId, role: 'user', text, timestamp };
  if (attachments.length > 0) request.attachments = attachments;
  await add(request);
  // One millisecond later than the request, so that the note sorts below it.
  await tellObstacle(sessionId, obstacle, timestamp + 1);
}

export function tellObstacle(sessionId: string, obstacle: Obstacle, timestamp = Date.now()): Promise<void> {
  return add({ id: newId('msg'), sessionId, role: 'system', timestamp, ...obstacle });
}

/**
 * Stores first and announces afterwards: a listener that reads the chat finds the message there,
 * and a failed write is never announced.
 */
async function add(message: ChatMessage): Promise<void> {
  await chatRepo.addMessage(message);
  chatNotes.emit('message:added', { sessionId: message.sessionId, message });
}
