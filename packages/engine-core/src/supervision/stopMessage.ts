import { type MessageHost, postModelMessage } from '../ground/postMessage.ts';

/** Why a guard ended the run, and what the user can do about it. */
export function postStopMessage(
  host: MessageHost,
  text: string,
  details: { attempted: string; obstacle: string; question: string },
): Promise<void> {
  return postModelMessage(host, { text, actionName: 'exploration_blocked', actionArgs: details });
}
