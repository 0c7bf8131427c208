// Some people keep the apps of all their customers in one project. What opens one of them is nothing for the others.
import { speaksOfAccount } from '../../accounts/accountWords.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { addressesIn } from '../../scope/addressesInText.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { askAside } from '../conversation/askAside.ts';
import type { Incoming } from './wish.ts';

/** In doubt an account is the app's own: without one, nobody tests what lies behind its login. */
export async function findForeignAccounts({
  runtime,
  session,
}: Pick<Incoming, 'runtime' | 'session'>): Promise<void> {
  const { chat, baseDeps } = runtime;
  const { initialUrl = '', replacedUrl: projectUrl = initialUrl } = session.config;
  const app = domainOf(initialUrl);
  // A server of one's own network is nobody else's.
  if (!app.includes('.') || /\d$/.test(app)) {
    chat.foreignAccounts = undefined;
    return;
  }
  const { secretsService, appMapRepo } = baseDeps;
  const accounts = await listTestAccounts({ secretsService, appMapRepo }, session.projectId).catch(() => []);
  if (accounts.length === 0) return;
  const said = runtime.turn.userTexts.map(({ text }) => text);
  const journal = (await baseDeps.journalRepo?.list(session.projectId, MOST_ENTRIES).catch(() => [])) ?? [];
  const doubtful = accounts.flatMap(({ name }) => {
    // Every text has the names of accounts in place of their passwords.
    const given = [...said, ...journal.map(({ goal }) => goal)].filter(text => text.includes(`"${name}"]`));
    const places = given.flatMap(addressesIn);
    const isOwn = (places.length > 0 ? places : [projectUrl]).some(place => domainOf(place) === app);
    return isOwn ? [] : { name, words: given[0] };
  });
  const list = doubtful.map(
    ({ name, words }, place) =>
      `${place + 1}. ${name}: ${words ? `the user wrote ${quoteForModel(words, MOST_CHARS)}` : `stored for ${projectUrl}`}`,
  );
  const asked = [`Tested now: ${initialUrl}`, ...list].join('\n');
  const message = said.at(-1) ?? '';
  // "Use the boss's account, it is the same shop"
  const isNews = speaksOfAccount(message) || doubtful.some(({ name }) => message.includes(name));
  if (chat.foreignAccounts?.asked === asked && !isNews) return;
  const prompt = `${WHICH}\n\n${asked}\n\nThe user's last message: ${quoteForModel(message)}`;
  const answer =
    list.length > 0
      ? await askAside(runtime, 'Telling whose accounts they are', { prompt, timeoutMs: 15_000 })
      : '';
  const numbers = answer.match(/\d+/g)?.map(Number) ?? [];
  // "0, as 1 is for the same product"
  const isForeign = (number: number) => !numbers.includes(0) && numbers.includes(number);
  const names = new Set(doubtful.filter((_, place) => isForeign(place + 1)).map(({ name }) => name));
  // Without an answer the next turn asks again.
  chat.foreignAccounts = list.length > 0 && !answer ? undefined : { asked, names };
}
const MOST_CHARS = 300;
const MOST_ENTRIES = 200;

const WHICH =
  "Agents test an app, and sign in with accounts that its user has stored. Some users have several products in one list, such as those of their customers. Which of these accounts are for another product than the one that is tested now, which must not get their passwords? The same product elsewhere, such as on staging or on the user's own machine, is no other one. Answer with their numbers alone, or with 0 if there are none or nothing tells.";

const domainOf = (url: string): string => registrableDomain(URL.parse(url)?.hostname ?? '');
