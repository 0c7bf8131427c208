// Which address in a message is the app that the user wants tested. Most others only belong to the story.
import { type ChatSession, isGenericTargetHost, isRecord } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { ensureUrlProtocol, extractHttpUrls, isValidDiscoveryUrl } from '../../scope/navigationScope.ts';
import { keepWait } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import { findOpenQuestion } from './openQuestion.ts';

/** People quote their tickets, documents and designs from there. */
const WORKPLACES =
  /(?:^|\.)(?:atlassian\.net|linear\.app|notion\.(?:so|site)|figma\.com|gitlab\.com|bitbucket\.org|slack\.com|trello\.com|asana\.com|clickup\.com|monday\.com|miro\.com|loom\.com|sentry\.io|sharepoint\.com|dropbox\.com|stackoverflow\.com)$/;
/** Opens something once, and leads nowhere the next time. "/reset-password" is a page like any other. */
const ONE_TIME_LINK = /(?:confirm|verif|activat|reset|invit|magic|token)[^/?]*[/?=].|[?&](?:code|key)=/i;

const SOMEBODY = '(?: (?:me|us|you|them|people|(?:the )?users?|back))?';
/** Where the app leads, or what it is like. A test that began there would find what it is told to look for. */
const BEFORE_DESTINATION = new RegExp(
  `\\b(?:${[
    `(?:lead|link|redirect|forward|point)(?:s|ed)?${SOMEBODY} to`,
    `(?:goes|takes${SOMEBODY}|brings${SOMEBODY}) to|opens|lands on|ends up (?:at|on)`,
    `(?:should|must|will|does|not) (?:open|land on|(?:go|take|bring)${SOMEBODY} to)`,
    'compared? (?:it |them )?(?:to|with)|similar to|like (?:on|at)',
  ].join('|')})[\\s"'“(<]*$`,
  'i',
);

export interface NamedAddresses {
  /** Beyond doubt the app that is to be tested. The one named last. */
  target?: string;
  /** Of other sites. Only the sense of the message tells whether the user wants to test there. */
  others: string[];
}

export function readAddresses(
  { baseDeps, chat, turn }: Pick<LeadAgent, 'baseDeps' | 'chat' | 'turn'>,
  { config: { initialUrl, platform }, pauseState, unfinishedWork }: ChatSession,
  text: string,
): NamedAddresses {
  // A child waits for a link, a code or a value, and gets it from the reply.
  const isAwaited = !pauseState && (chat.wait ?? (isRecord(unfinishedWork) && unfinishedWork.wait));
  // An app on a phone has no address.
  if (isAwaited || platform === 'mobile') return { others: [] };
  const allowLocalFileUrls = baseDeps.computerUseService?.allowsLocalFileUrls?.() === true;
  const isValid = (url: string) => isValidDiscoveryUrl(url, { allowLocalFileUrls });

  const urls = extractHttpUrls(text).filter(isValid);
  const alone = [addressAlone(text)].find(url => url && isValid(url));
  const current = initialUrl && !isGenericTargetHost(initialUrl).matched ? URL.parse(initialUrl) : null;
  if (!current || current.protocol === 'about:') {
    return { target: urls.findLast(isApp) ?? urls.at(-1) ?? alone, others: [] };
  }

  const isCorrection = pauseState?.reason === 'awaiting_url_correction';
  if (isCorrection && alone) return { target: alone, others: [] };
  const isHere = (url: string) => siteOf(new URL(url)) === siteOf(current);
  const named = isCorrection ? [...urls, ...serversIn(text).filter(isValid)] : urls;
  const others = [...new Set(named)].filter(url => !isHere(url) && !isGenericTargetHost(url).matched);
  // The reply to a question may be anything that the agent wanted to know.
  const isReply = !isCorrection && findOpenQuestion(turn.messages) !== undefined;
  if (isReply) return { others };
  if (alone && alone === others[0] && isApp(alone)) return { target: alone, others: [] };
  return { target: urls.findLast(url => isHere(url) && isPlaceToBegin(url, text)), others };
}

const siteOf = ({ host }: URL): string => host.replace(/^www\./, '');

const isApp = (url: string): boolean =>
  !isGenericTargetHost(url).matched && !WORKPLACES.test(URL.parse(url)?.hostname ?? '');

function isPlaceToBegin(url: string, text: string): boolean {
  const { pathname, search, origin } = new URL(url);
  return (
    !ONE_TIME_LINK.test(pathname + search) && !BEFORE_DESTINATION.test(text.slice(0, text.indexOf(origin)))
  );
}

const FILE =
  /^[^/:]+\.(?:[cm]?[jt]sx?|json|txt|html?|css|csv|pdf|png|jpe?g|gif|svg|xml|ya?ml|docx?|xlsx?|log|sql|php|java|vue)$/i;
/** "README.md", while "shop.md" is a site in Moldova. */
const isFile = (word: string): boolean => FILE.test(word) || /^[A-Z][\w-]*\.md$/.test(word);

/** Of a message that is nothing else, as people type them: "shop.test/cart". */
function addressAlone(text: string): string | undefined {
  const [url = ''] = extractHttpUrls(text);
  if (url) return /[\p{L}\p{N}]/u.test(text.replace(url, '')) ? undefined : url;
  const word = text.trim().replace(/[,;:!?)]+$|\.$/g, '');
  return /[\s@]/.test(word) || isFile(word) ? undefined : ensureUrlProtocol(word);
}

/** "It runs on localhost:8080 now": with a port it is neither a file nor the name of a product. */
const SERVER = /(?<![\w@./:-])(?:localhost|(?:[\w-]+\.)+[\w-]+(?=:))(?::\d{2,5})?(?![\w:])(?:\/[^\s,;]*)?/gi;
const serversIn = (text: string): string[] => (text.match(SERVER) ?? []).map(ensureUrlProtocol);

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
  if (address) session.config = { ...config, initialUrl: address };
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
