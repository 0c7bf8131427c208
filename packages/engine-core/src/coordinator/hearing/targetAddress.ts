// Which address in a message is the app that the user wants tested. Most others only belong to the story.
import { type ChatSession, isGenericTargetHost, isRecord } from '@zorvanta/shared-types';
import { ensureUrlProtocol, extractHttpUrls, isValidDiscoveryUrl } from '../../scope/navigationScope.ts';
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

/** The one named last. Nothing when the message names no app. */
export function findTargetAddress(
  { baseDeps, chat, turn }: Pick<LeadAgent, 'baseDeps' | 'chat' | 'turn'>,
  { config: { initialUrl }, pauseState, unfinishedWork }: ChatSession,
  text: string,
): string | undefined {
  // A child waits for a link, a code or a value, and gets it from the reply.
  const isAwaited = chat.wait ?? (isRecord(unfinishedWork) && unfinishedWork.wait);
  if (isAwaited && !pauseState) return undefined;
  const allowLocalFileUrls = baseDeps.computerUseService?.allowsLocalFileUrls?.() === true;
  const find = (urls: string[], isWanted: (url: URL) => boolean = () => true) =>
    urls.findLast(url => isValidDiscoveryUrl(url, { allowLocalFileUrls }) && isWanted(new URL(url)));

  const urls = extractHttpUrls(text);
  if (pauseState?.reason === 'awaiting_url_correction') {
    return find(urls) ?? find(text.split(/\s+/).map(withProtocol));
  }
  const current = initialUrl && !isGenericTargetHost(initialUrl).matched ? URL.parse(initialUrl) : null;
  if (!current || current.protocol === 'about:') {
    return find(urls, isApp) ?? find(urls) ?? find([withProtocol(text)]);
  }
  // "Which environment?" is answered with a whole site, everything else with a place in it.
  const isReply = findOpenQuestion(turn.messages) !== undefined;
  return find(urls, url => {
    if (isReply && url.pathname + url.search !== '/') return false;
    if (BEFORE_DESTINATION.test(text.slice(0, text.indexOf(url.origin)))) return false;
    return !ONE_TIME_LINK.test(url.pathname + url.search) && (url.host === current.host || isApp(url));
  });
}

const isApp = ({ href, hostname }: URL): boolean =>
  !isGenericTargetHost(href).matched && !WORKPLACES.test(hostname);

/** "shop.test:3000," as people type it. */
const withProtocol = (word: string): string => ensureUrlProtocol(word.replace(/[,;:!?)]+$|\.$/g, ''));
