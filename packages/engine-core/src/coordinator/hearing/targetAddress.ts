// Which address in a message is the app that the user wants tested. Most others only belong to the story.
import { type ChatSession, isGenericTargetHost, isRecord } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { addressesIn, portsIn } from '../../scope/addressesInText.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import { findOpenQuestion } from './openQuestion.ts';

export interface NamedAddresses {
  /** The one that takes the place of an address that nobody could reach: the user was asked for nothing else. */
  target?: string;
  /** Only the sense of the message tells whether the user wants to test at one of them. */
  others: string[];
}

export function readAddresses(
  { baseDeps, chat, turn }: Pick<LeadAgent, 'baseDeps' | 'chat' | 'turn'>,
  { config: { initialUrl, platform }, pauseState, unfinishedWork }: ChatSession,
  text: string,
): NamedAddresses {
  // A child waits for a link, a code or a value, and gets it from the reply.
  const isAwaited = !pauseState && (chat.wait ?? (isRecord(unfinishedWork) && unfinishedWork.wait));
  // An app on a phone has no address, and what the title of an issue names is part of the defect.
  if (isAwaited || platform === 'mobile' || text.startsWith('[retest:')) return { others: [] };

  const file = text.trim().startsWith('file:') && baseDeps.computerUseService?.allowsLocalFileUrls?.();
  const named = file ? [text.trim()] : [...new Set([...addressesIn(text), ...portsIn(text, initialUrl)])];
  if (pauseState?.reason === 'awaiting_url_correction' && named.length === 1 && /^\S+$/.test(text.trim())) {
    return { target: named[0], others: [] };
  }
  const app = appOf(initialUrl);
  // The reply to a question may be anything that the agent wanted to know. Another page of the app is no other app.
  const isReply = !pauseState && findOpenQuestion(turn.messages) !== undefined;
  const others = named.filter(url => url !== app && !(isReply && isSameSite(url, app)));
  // Who has an app of their own has others only in the story: "like on google.com"
  return { others: app ? others.filter(url => !isGenericTargetHost(url).matched) : others };
}

/** The user's own one, where there is one yet. */
const appOf = (initialUrl: string | undefined): string | undefined =>
  initialUrl && initialUrl !== 'about:blank' && !isGenericTargetHost(initialUrl).matched
    ? initialUrl
    : undefined;

export function isSameSite(one: string | undefined, other: string | undefined): boolean {
  const [host, otherHost] = [one ?? '', other ?? ''].map(url => URL.parse(url)?.host.replace(/^www\./, ''));
  return host !== undefined && host === otherHost;
}

// ---- The change itself

/** For the rest of the chat, whether it can be stored or not. The given session is changed, too. */
export async function changeTarget(
  runtime: LeadAgent,
  session: ChatSession,
  address: string | undefined,
  { isCorrection }: { isCorrection: boolean },
): Promise<void> {
  const { config } = session;
  const isNew = address !== undefined && address !== config.initialUrl;
  // An agent that waits does so in the app at the old address.
  if (runtime.chat.wait && isNew) await keepWait(runtime, undefined);
  if (isNew) {
    const { replacedUrl = config.initialUrl } = config;
    session.config = { ...config, initialUrl: address, replacedUrl };
    leaveApp(runtime, config.initialUrl, address);
  }
  const { id, projectId, pauseState } = session;
  const { chatRepo, projectsRepo } = runtime.baseDeps;
  try {
    await chatRepo.updateSessionFields(id, { config: session.config, pauseState });
    if (isCorrection && address) await projectsRepo?.updateDefaultUrl?.(projectId, address);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist updated initialUrl', details);
  }
}

/** What agents have seen there says nothing of the new one. */
function leaveApp({ chat }: LeadAgent, left = '', address: string): void {
  if (appAt(left) === appAt(address)) return;
  chat.observedUrls.clear();
  chat.leftApps.add(appAt(left));
  chat.leftApps.delete(appAt(address));
}
