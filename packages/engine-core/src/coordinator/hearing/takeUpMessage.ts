// What a message changes for good before anybody works on it: test accounts, the address of the app, and the pause that
// it ends.
import type { ChatSession, SessionPauseState } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { extractHttpUrls } from '../../scope/navigationScope.ts';
import { captureChatProvidedCredentials, withoutTypedSecrets } from '../chat/typedCredentials.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import type { UserRequest } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { findTargetAddress } from './targetAddress.ts';

/**
 * Answers what the user wants, without typed passwords. The given session is changed, too. Messages that were overtaken
 * before anybody took them up come first: "The login is …", and a moment later "Test the cart".
 */
export async function takeUpMessage(
  runtime: LeadAgent,
  session: ChatSession,
  request: UserRequest,
): Promise<UserRequest> {
  const { chat } = runtime;
  const overtaken = [...chat.newRequests].filter(each => each !== request);
  for (const each of overtaken) await takeUp(runtime, session, each);
  const taken = await takeUp(runtime, session, request);
  const attachments = [...overtaken, request].flatMap(each => each.attachments);
  if (attachments.length > 0) {
    chat.earlierAttachments.push(...chat.attachments);
    chat.attachments = attachments;
  }
  for (const each of [...overtaken, request]) chat.newRequests.delete(each);
  return { ...taken, attachments };
}

async function takeUp(runtime: LeadAgent, session: ChatSession, request: UserRequest): Promise<UserRequest> {
  await captureChatProvidedCredentials(runtime, session, request.text);
  const text = withoutTypedSecrets(runtime, request.text);
  const { pauseState, config } = session;
  const address = findTargetAddress(runtime, session, text);
  if (!pauseState && (!address || address === config.initialUrl)) return { ...request, text };

  // An agent that waits does so in the app at the old address.
  if (runtime.chat.wait && address && address !== config.initialUrl) await keepWait(runtime, undefined);
  session.pauseState = undefined;
  if (address) session.config = { ...config, initialUrl: address };
  await store(runtime, session, pauseState?.reason === 'awaiting_url_correction' ? address : undefined);

  const isAnswer = address ? /^\S+$/.test(text.trim()) : GO_ON.test(text.trim());
  if (!pauseState || !isAnswer) return { ...request, text };
  return { ...request, text: taskBehind(pauseState, address) ?? address ?? text, isRepeated: true };
}

/** The obstacle is gone, and there is nothing new to do. */
const GO_ON =
  /^(?=.)(?:(?:ok(?:ay)?|yes|done|ready|please)[,.]? ?)*(?:continue|go on|go ahead|resume|retry|try again|(?:it'?s|it is) (?:running|up)(?: now| again)?)?[.!]?$/i;

/** In the user's own words, with the right address in place of the one that nobody could reach. */
function taskBehind(pause: SessionPauseState, address: string | undefined): string | undefined {
  const { originalUserText: task } = pause;
  if (!task || !address) return task;
  const host = 'host' in pause ? pause.host : undefined;
  const wrong = extractHttpUrls(task).filter(url => URL.parse(url)?.host === host);
  const corrected = wrong.reduce((text, url) => text.replaceAll(url, address), task);
  return corrected.includes(address) ? corrected : `${task}\n\n${address}`;
}

/** The turn goes on with the new address, whether it can be stored or not. */
async function store(
  runtime: LeadAgent,
  { id, projectId, config, pauseState }: ChatSession,
  defaultUrl: string | undefined,
): Promise<void> {
  const { chatRepo, projectsRepo } = runtime.baseDeps;
  try {
    await chatRepo.updateSessionFields(id, { config, pauseState });
    if (defaultUrl) await projectsRepo?.updateDefaultUrl?.(projectId, defaultUrl);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist updated initialUrl', details);
  }
}
