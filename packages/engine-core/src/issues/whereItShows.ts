import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import { namesOf } from '../evidence/claims/interactions.ts';
import { pageKey } from '../reading/urls.ts';
import { quotesIn, wordsOnly } from '../reading/words.ts';
import type { IssueHost } from './issueHost.ts';
import { failureToldIn } from './toldFailures.ts';

type Page = Pick<EnvState, 'url' | 'aiSnapshot' | 'screenshot'>;

interface Place {
  url?: string;
  /** Base64. */
  picture?: string;
}

/**
 * The page that the report tells of. An agent may have gone on before it reports, and then people and later agents would
 * look for the defect on the wrong page, and see a picture of that one.
 */
export async function whereItShows(
  runtime: IssueHost,
  { id: sessionId, projectId }: ChatSession,
  { title, description = '', page: told = '' }: { title: string; description?: string; page?: string },
  /** Absent when nobody could look, or has not yet: then the agent's latest step will do. */
  page?: Page,
): Promise<Place> {
  const messages = await runtime.baseDeps.chatRepo.listMessages(sessionId).catch(() => []);
  const steps = messages.filter(({ url }) => url).reverse();
  const report = `${title}\n${description}`;
  const failed = runtime.loopEvidence.actionsOfRun.findLast(({ events }) => failureToldIn(report, [events]));
  const left = pageKey(told);
  const isNamed = ({ url = '' }: ChatMessage) =>
    left !== undefined && url !== page?.url && pageKey(url) === left;
  const shown = failed
    ? steps.find(({ url }) => url === failed.url)
    : (steps.find(isNamed) ?? stepThatShowsMore(runtime, report, steps, page));
  // Steps on phones have no address.
  const latest = steps[0] ?? messages.findLast(({ hasScreenshot }) => hasScreenshot);
  const step = shown ?? (page ? undefined : latest);
  if (!step || (page && step.url === page.url)) return { url: page?.url, picture: page?.screenshot };
  const { id: messageId } = step;
  const picture = await runtime.baseDeps.imageStorageService
    ?.get?.({ type: 'message', projectId, sessionId, messageId })
    .catch(() => undefined);
  return { url: step.url, ...(picture && { picture }) };
}

/** Of what the report quotes. The page that the agent stands on counts unless another one shows more. */
function stepThatShowsMore(
  { loopEvidence: { actionsOfRun } }: IssueHost,
  report: string,
  steps: readonly ChatMessage[],
  { aiSnapshot = '' }: Pick<Page, 'aiSnapshot'> = {},
): ChatMessage | undefined {
  // Controls and entries tell how the agent got there.
  const ways = new Set(actionsOfRun.flatMap(action => [...namesOf(action), wordsOnly(action.typed ?? '')]));
  const quotes = [...new Set(quotesIn(report).map(({ quote }) => wordsOnly(quote)))];
  const shown = quotes.filter(quote => quote && !ways.has(quote));
  if (shown.length === 0) {
    // "Nothing happens on Redeem" shows where that was clicked.
    const used = actionsOfRun.findLast(action => namesOf(action).some(name => quotes.includes(name)));
    return used && steps.find(({ url }) => url === used.url);
  }
  const countIn = (outline: string) => {
    const words = ` ${wordsOnly(outline)} `;
    return shown.filter(quote => words.includes(` ${quote} `)).length;
  };
  let best: { step?: ChatMessage; count: number } = { count: countIn(aiSnapshot) };
  for (const step of steps) {
    if (best.count === shown.length) break;
    const count = step.a11ySnapshotText ? countIn(step.a11ySnapshotText) : 0;
    if (count > best.count) best = { step, count };
  }
  return best.step;
}
