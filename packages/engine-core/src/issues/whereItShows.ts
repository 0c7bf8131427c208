import type { EnvState } from '../contracts/browserService.ts';
import { namesOf } from '../evidence/claims/interactions.ts';
import { quotesIn, wordsOnly } from '../reading/words.ts';
import type { IssueHost } from './issueHost.ts';

/**
 * Address of the page that the report quotes. An agent may have gone on before it reports, and then people and later
 * agents would look for the defect on the wrong page. The page that it stands on counts unless another one shows more.
 */
export async function whereItShows(
  runtime: IssueHost,
  sessionId: string,
  { title, description = '' }: { title: string; description?: string },
  { url, aiSnapshot = '' }: Pick<EnvState, 'url' | 'aiSnapshot'>,
): Promise<string | undefined> {
  // Controls and entries tell how the agent got there.
  const { actionsOfRun } = runtime.loopEvidence;
  const ways = new Set(actionsOfRun.flatMap(action => [...namesOf(action), wordsOnly(action.typed ?? '')]));
  const quotes = [...new Set(quotesIn(`${title}\n${description}`).map(({ quote }) => wordsOnly(quote)))];
  const shown = quotes.filter(quote => quote && !ways.has(quote));
  if (shown.length === 0) return url;
  const countIn = (page: string) => {
    const words = ` ${wordsOnly(page)} `;
    return shown.filter(quote => words.includes(` ${quote} `)).length;
  };
  let best: { url?: string; count: number } = { url, count: countIn(aiSnapshot) };
  const messages = await runtime.baseDeps.chatRepo.listMessages(sessionId).catch(() => []);
  for (const { url: address, a11ySnapshotText } of messages.toReversed()) {
    if (best.count === shown.length) break;
    const count = address && a11ySnapshotText ? countIn(a11ySnapshotText) : 0;
    if (count > best.count) best = { url: address, count };
  }
  return best.url;
}
