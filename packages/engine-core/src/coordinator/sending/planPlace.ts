// Plans name the place where they were made, and the user may have gone on from there: to staging, or to another port.
// Addresses do not tell which app is there, and in the wrong place a plan works on real data. So a model reads what was said.
import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { movedTo } from '../../plans/planAddresses.ts';
import { askForLabel } from '../hearing/label.ts';
import { isForbidden, isFormerPlace, isSameSite, leftPlaces } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { wordsBehindRun } from './userWords.ts';

const QUESTION = `Agents test the web apps of a user. They are about to carry out test plans that begin at another address than the one where they work now. Where does the user want these to run? Go by the user's own words: the latest count, and what was said of a place holds until it is taken back. Answer with one token:
MOVED: where the agents work now. The user wants tests or plans to run there, and the app of these plans is there now. It may have been on another port, machine or environment when they were made.
WHERE_MADE: where they begin. The user has not said where tests or plans are to run, or wants these at that very address. Or they are for another app, or another part such as its sign-in, that has not moved since and begins in the same environment as the user wants: production, staging or the user's own machine.
NOWHERE: all else, and whenever you are not sure. The user hears that they did not run, which is better than work on the real data of production for somebody who wants staging.
Where the agents worked before was mostly the same app. Other addresses may well be of another one, such as admin.shop.test beside shop.test, or a further port: where the one app runs now says nothing of the other.`;

/** As it is to run now. Nothing where nobody knows whether the user wants that at either place. */
export async function inPlace<Plan>(
  runtime: LeadAgent,
  { config }: ChatSession,
  plan: Plan,
  { title, address = '' }: { title: string; address: string | undefined },
): Promise<Plan | undefined> {
  const { planPlaces } = runtime.turn;
  const [from, here] = [address, config.initialUrl].map(url => URL.parse(url ?? ''));
  // An app on a phone is at no address.
  if (!from?.host || !here?.host || isSameSite(from.href, here.href)) return plan;
  // What begins at one address runs at one.
  const key = `${from.origin} ${here.origin}`;
  const asked = planPlaces.get(key) ?? askWhere(runtime, config, title, from, here);
  planPlaces.set(key, asked);
  const place = await asked;
  if (!place || isForbidden(runtime, place.href)) return undefined;
  return isSameSite(place.href, from.href) ? plan : movedTo(plan, from, place);
}

async function askWhere(
  runtime: LeadAgent,
  config: SessionConfig,
  title: string,
  from: URL,
  here: URL,
): Promise<URL | undefined> {
  const { turn, chat } = runtime;
  const former = leftPlaces(runtime, config).filter(url => isFormerPlace(runtime, { config }, url));
  const facts = {
    'The plans begin at': from.origin,
    'One of them is': quoteForModel(title),
    'The agents work now at': here.origin,
    'Other places that the user wants have runs of their own': turn.alsoAt?.length ? 'yes' : '',
    'They worked before at': former.join(', '),
    'The user wants nothing tested at': chat.unfinished?.forbiddenPlaces?.map(({ url }) => url).join(', '),
    'Notes of the user': turn.notes.join('\n'),
    'What the user has written, the oldest first': `"""\n${wordsBehindRun(turn)}\n"""`,
  };
  const prompt = Object.entries(facts).flatMap(([name, fact]) => (fact ? `${name}: ${fact}` : []));
  const question = { system: QUESTION, prompt: prompt.join('\n'), timeoutMs: 20_000 };
  const places = { MOVED: here, WHERE_MADE: from, NOWHERE: undefined };
  return (await askForLabel(runtime, 'Finding where plans run', question, places))?.label;
}
