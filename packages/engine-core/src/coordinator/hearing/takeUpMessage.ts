// What a message changes for good before anybody works on it: test accounts, the address of the app, and the pause that
// it ends.
import type { ChatSession, SessionPauseState } from '@zorvanta/shared-types';
import { escapeForPattern } from '../../accounts/testingEmailPolicy.ts';
import { extractHttpUrls } from '../../scope/navigationScope.ts';
import { withQuestion } from '../chat/said.ts';
import { captureChatProvidedCredentials, withoutTypedSecrets } from '../chat/typedCredentials.ts';
import { keepPlaces } from '../chat/unfinishedWork.ts';
import type { UserRequest } from '../chatState.ts';
import type { LeadAgent } from '../lead.ts';
import { changeTarget, inOwnPlace, isPlaceOpen, readAddresses } from './targetAddress.ts';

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
  const waiting = [...chat.newRequests];
  // What the user has written since has a turn of its own, which first has it read for passwords.
  const overtaken = waiting.slice(0, Math.max(0, waiting.indexOf(request)));
  const otherAddresses: string[] = [];
  for (const each of overtaken) {
    otherAddresses.push(...(await takeUp(runtime, session, each)).otherAddresses);
  }
  const taken = await takeUp(runtime, session, request);
  // Whatever becomes of it, also a mere reply may forbid something to all agents that are yet to go out.
  const { turn } = runtime;
  turn.userTexts = [...turn.userTexts, withQuestion(taken.text, turn.messages)];
  otherAddresses.push(...taken.otherAddresses);
  const { places = [] } = chat.unfinished ?? {};
  runtime.turn.wasPlaceOpen = isPlaceOpen(runtime, session);
  otherAddresses.push(...places.filter(place => !otherAddresses.includes(place)));
  if (otherAddresses.length > 0) await keepPlaces(runtime, otherAddresses);
  const attachments = [...overtaken, request].flatMap(each => each.attachments);
  if (attachments.length > 0) {
    chat.earlierAttachments.push(...chat.attachments);
    chat.attachments = attachments;
  }
  for (const each of [...overtaken, request]) chat.newRequests.delete(each);
  return { ...taken, attachments, otherAddresses };
}

async function takeUp(
  runtime: LeadAgent,
  session: ChatSession,
  request: UserRequest,
): Promise<UserRequest & { otherAddresses: readonly string[] }> {
  await captureChatProvidedCredentials(runtime, session, request.text);
  const text = inOwnPlace(runtime, session, withoutTypedSecrets(runtime, request.text));
  const { pauseState } = session;
  const { target: address, others: otherAddresses } = readAddresses(runtime, session, text);
  const taken = { ...request, text, otherAddresses };
  if (!pauseState) return taken;

  session.pauseState = undefined;
  const isCorrection = pauseState.reason === 'awaiting_url_correction';
  await changeTarget(runtime, session, address, { isCorrection });
  if (!address) return { ...taken, halted: pauseState };
  return { ...taken, text: taskBehind(pauseState, address) ?? address, isRepeated: true };
}

/** In the user's own words, with the right address in place of the one that nobody could reach. */
export function taskBehind(pause: SessionPauseState, address: string | undefined): string | undefined {
  const { originalUserText: task } = pause;
  if (!task || !address) return task;
  const host = 'host' in pause ? pause.host : undefined;
  const wrong = extractHttpUrls(task).filter(url => URL.parse(url)?.host === host);
  const withUrl = wrong.reduce((text, url) => text.replaceAll(url, address), task);
  // People leave out the "http://". What stays of the wrong address would be another place to test.
  const bareHost = host && new RegExp(`(?<![\\w.@/-])${escapeForPattern(host)}(?![\\w-]|[.:]\\w)`, 'gi');
  const corrected = bareHost ? withUrl.replace(bareHost, URL.parse(address)?.host ?? host) : withUrl;
  return corrected.includes(address) ? corrected : `${corrected}\n\n${address}`;
}
