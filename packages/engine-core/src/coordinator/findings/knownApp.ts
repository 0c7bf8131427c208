// Whoever knows an app from earlier tests is sent to all of it without a new look around. A lead agent that then tests one page
// has not tested the app.
import type { AppMapSurface, ChatSession } from '@zorvanta/shared-types';
import { isNothingBut } from '../../accounts/signupArea.ts';
import type { FindingsVerdict } from '../../contracts/checkpoints.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { areasOfApp } from '../../memory/appMap.ts';
import { cardsOf, lastFindingsAt } from '../chat/cards.ts';
import { tell } from '../chat/said.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';
import { matchesOfArea } from '../project/areaNames.ts';
import { toStableSurfaceId } from '../project/stableIds.ts';
import { comparableUrl } from '../project/webAddresses.ts';
import { hasPickedAreas } from '../scoping/forgottenPages.ts';
import { hasTestAccount } from '../scoping/signIn.ts';
import { MERGED_AREA_NAME } from '../scoping/signupLoginMerge.ts';
import { testersOf, wasGivenUp } from './areas.ts';
import { messagesOfWork } from './sameWork.ts';

const QUESTION = `The user of a testing service has an app of many areas. What does their last message want tested? The others came before it, in this order. Answer with one token:
WHOLE: the app as a whole, and the message says so itself, perhaps with exceptions ("test the app again before we release", "fixed, so check everything once more", "all but the payment").
SAME: the message names nothing, and means a test of the whole app that was asked for before: once more or in another way ("again", "now on the phone").
PART: all else. It names what is to be tested, be it several things, adds something to an earlier test ("and the rest"), wants what was found or mended looked at again ("fixed, check it"), wants it tested more deeply or where nobody has been yet ("explore new ground"), or has saved plans run ("run regression").`;
const MOST_CHARS = 8000;

/** Perhaps it was, an hour ago. */
const NOT_AGAIN = 'Known from earlier tests, and not tested this time.';

/** Areas of the app that the project remembers, when all of it was to be tested and nobody was sent there for that. */
export async function skippedAreas(
  runtime: LeadAgent,
  session: ChatSession,
): Promise<FindingsVerdict['not_tested']> {
  if (hasPickedAreas(runtime)) return [];
  const map = await runtime.baseDeps.appMapRepo?.get(session.projectId).catch(() => null);
  const { initialUrl } = session.config;
  const skipped = areasOfApp(map, initialUrl).filter(
    area => isOfScope(area) && !isTakenUp(runtime, area, initialUrl),
  );
  if (skipped.length === 0 || !(await wantsWholeApp(runtime))) return [];
  const needsNoSignup = (await hasTestAccount(runtime, session)) === true;
  const isForSignup = (name: string) => name === MERGED_AREA_NAME || isNothingBut('signup', name);
  return skipped
    .filter(({ name }) => !(needsNoSignup && isForSignup(name)))
    .map(({ name }) => ({ area: name, reason: NOT_AGAIN }));
}

/** What the lead agent notes by itself may be a dialog or the imprint, also in a first test. It chooses other ids. */
const isOfScope = ({ id, name, url }: AppMapSurface): boolean => id === toStableSurfaceId(name, url);

/** The card tells of it by itself. */
function isTakenUp(
  { turn }: LeadAgent,
  { name, url, auth_required }: AppMapSurface,
  home: string | undefined,
): boolean {
  if (turn.isAsGuest && auth_required) return true;
  const children = testersOf(turn).filter(child => !wasGivenUp(child));
  const names = [...children.map(({ label }) => label), ...turn.untestedAreas.keys()];
  // Each test may have called it by another name. But in some apps all of them have one address.
  const page = comparableUrl(url);
  const isOwnPage = page !== undefined && page !== comparableUrl(home);
  const isBegun = isOwnPage && children.some(({ intent }) => comparableUrl(intent?.area.startUrl) === page);
  return isBegun || matchesOfArea(names, name, each => each).length > 0;
}

/**
 * What an earlier card of the same work has left is told there, and "again" is about that. Behind a green one it is about the
 * whole. In doubt, too: whoever reads the reports next knows what the request leaves out.
 */
async function wantsWholeApp(runtime: LeadAgent): Promise<boolean> {
  const { turn } = runtime;
  const { asked } = turn;
  const last = asked.at(-1);
  // "Continue" asks for nothing new.
  if (!last || last.concernsRecords || last.at < lastFindingsAt(turn)) return false;
  const prompt = asked.map(each => `- ${quoteForModel(tell(each), MOST_CHARS)}`).join('\n');
  const question = { system: QUESTION, prompt, timeoutMs: 10_000 };
  const card = cardsOf(messagesOfWork(turn), 'findings').at(-1);
  const isDone = !card || card.data.verdict.recommendation === 'ship';
  const wishes = { WHOLE: true, SAME: isDone, PART: false };
  const answer = await askForLabel(runtime, 'readWantsWholeApp', question, wishes);
  return answer?.label ?? isDone;
}
