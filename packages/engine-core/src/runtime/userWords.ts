// What the user has written, and nobody else: in the chat, in the project's memory and settings, and in its plans.
import type { ChatMessage, ChatSession, PlanStep } from '@zorvanta/shared-types';
import { STAND_IN, standInFor, withoutToldPasswords } from '../accounts/typedAccounts.ts';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { ChatRepo, IAuthorship, JournalRepo, MemoryRepo, TestPlanRepo } from '../contracts/services.ts';
import { textOf } from '../reading/words.ts';
import { addressesIn, portsIn } from '../scope/addressesInText.ts';
import { loginsNamedIn, noteOnLogin, noteOnSignIn } from '../scope/ownLogins.ts';
import { isNamedAddress, placesIn, withoutForbiddenPlaces } from '../scope/userPlaces.ts';
import type { NamedPlace, Workplaces } from './workplaces.ts';

export interface UserWordsHost {
  readonly baseDeps: {
    chatRepo: Pick<ChatRepo, 'listMessages'>;
    memoryRepo?: Pick<MemoryRepo, 'list'> & Partial<Pick<MemoryRepo, 'upsertUnique'>>;
    journalRepo?: Pick<JournalRepo, 'list'> | null;
    testPlanV2Repo?: Partial<Pick<TestPlanRepo, 'list'>>;
    authorship?: IAuthorship;
    spawnedByCoordinator?: boolean;
  };
  readonly workplaces: Pick<Workplaces, 'among'>;
}

const textsOf = (messages: readonly ChatMessage[]): string[] =>
  messages.flatMap(({ role, text }) => (role === 'user' && text ? [withoutAskedPlaces(text)] : []));

/** A card with several questions repeats them in front of the answers. Whoever answers "No" has named no place. */
const withoutAskedPlaces = (text: string): string =>
  text.startsWith('Answers to your questions:')
    ? text.replace(/^Q\d+\. .*(?:\n(?! {2}[→(]).*)*/gm, question => question.replace(/\S*[.:/\\]\S+/g, '…'))
    : text;

type ChatHost = Pick<UserWordsHost, 'baseDeps'>;

export const readUserMessages = async (host: ChatHost, sessionId: string): Promise<string[]> =>
  textsOf(await readChat(host, sessionId));

/** An agent that was sent out hears the user through the one that sent it. */
async function readChat({ baseDeps }: ChatHost, sessionId: string): Promise<ChatMessage[]> {
  const end = sessionId.lastIndexOf(':');
  const chatId = baseDeps.spawnedByCoordinator && end > 0 ? sessionId.slice(0, end) : sessionId;
  return baseDeps.chatRepo.listMessages(chatId, { withOutlines: false });
}

/** A model reads them to tell what an address is for. */
const withoutPasswords = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.map(message => ({ ...message, text: withoutToldPasswords(message, () => standInFor('')) }));

/** These words are the application's own, whatever stands behind them. */
export const isOfButton = (text: string): boolean =>
  /^(?:\[retest:|Approved\. (?:Only test|Test only) these areas:|Test the following areas next:)/.test(text);

/** What an agent has put into the message box, or on a button that sends it. */
interface Offer {
  text: string;
  at: number;
}

/** Agents may have from a page what they offer. What the user wrote before them is the user's own, also when they repeat it. */
function typedIn(messages: readonly ChatMessage[], proposed: readonly Offer[] = []): string[] {
  const offered = messages.flatMap(({ actionArgs, timestamp: at }) => {
    const { suggestions } = (actionArgs?.data ?? {}) as { suggestions?: { text?: string }[] };
    return Array.isArray(suggestions) ? suggestions.map(({ text = '' }) => ({ text, at })) : [];
  });
  const offers = [...offered, ...proposed].filter(({ text }) => text.trim());
  return messages
    .flatMap(message => {
      const [text] = textsOf([message]);
      if (!text || isOfButton(text)) return [];
      return offers
        .filter(({ at }) => at < message.timestamp)
        .flatMap(offer => [offer.text.trim(), ...(offer.text.match(ADDRESS_WITH_WORDS) ?? [])])
        .reduce((rest, part) => rest.replaceAll(part, ' '), text);
    })
    .filter(text => text.trim());
}
/** Whoever changes an offer before it is sent has still not written its address: "login on https://shop.test" */
const ADDRESS_WITH_WORDS = /(?:\S{1,100}\s+){2}\S{0,100}[\p{L}\p{N}][.:]\S{0,500}[\p{L}\p{N}]/gu;

/** People paste what others write to them, which leads no password anywhere: 'She says "I can't log in on https://…"' */
const withoutQuotations = (text: string): string =>
  text
    // The quotes around the names of accounts are ours.
    .split(STAND_IN)
    .join(standInFor(''))
    .replace(/^[ \t]*>.*$/gm, '')
    .replace(/(?:"|“|„|«)[^"“”„«»\n]*\s[^"“”„«»\n]*(?:"|“|”|»)/g, '');

/** What the user has written letter by letter. */
export const readTypedMessages = async (host: ChatHost, sessionId: string): Promise<string[]> =>
  typedIn(await readChat(host, sessionId));

/** "https://forum.test/t/7" may answer "Which page describes it?" */
function questionTo(text: string, messages: readonly ChatMessage[]): string | undefined {
  const at = /\S\s+\S/.test(text) ? -1 : messages.findLastIndex(message => message.text === text);
  return questionBefore(at, messages)?.text?.slice(-LONGEST_QUESTION);
}
const questionBefore = (at: number, messages: readonly ChatMessage[]): ChatMessage | undefined =>
  messages.slice(0, Math.max(at, 0)).findLast(({ role, childAgent }) => role === 'model' && !childAgent);
const LONGEST_QUESTION = 200;

/** Where the user has sent agents in one chat, they work in other chats and in the project's plans as well. */
const workMark = (host: string): string => `work://${host}`;

interface Naming {
  projectId: string;
  address: string;
  /** Whoever has written them. */
  all: readonly string[];
  /** What the user has written by hand. */
  own: readonly string[];
  messages: readonly ChatMessage[];
}

/** At which places the user wants agents to sign in, the project's own among them. */
async function findWorkplaces(
  { baseDeps: { authorship }, workplaces }: UserWordsHost,
  { projectId, address, all, own, messages }: Naming,
): Promise<string[]> {
  const placesNamed = (texts: readonly string[]): NamedPlace[] =>
    texts.flatMap(text => {
      const urls = [...addressesIn(withoutForbiddenPlaces(text)), ...portsIn(text, address)];
      return urls.map(url => ({ host: new URL(url).host, text }));
    });
  const hosts = [...new Set(placesNamed(all).map(({ host }) => host))];
  const sentTo = new Set(await authorship?.writtenAmong(projectId, hosts.map(workMark)));
  const known = [...placesIn([address]).hosts, ...hosts.filter(host => sentTo.has(workMark(host)))];
  const open = placesNamed(own).filter(({ host }) => !isNamedAddress({ hosts: known }, `http://${host}`));
  const told = await workplaces.among(
    open.map(place => ({ ...place, question: questionTo(place.text, messages) })),
  );
  await authorship?.noteWritten(projectId, told.map(workMark));
  return [...new Set([...known, ...told])];
}

/** Of agents in chats, and of those that run a plan. */
const QUESTIONS = new Set(['ask_user', 'exploration_blocked']);

interface AskedPlace extends NamedPlace {
  /** For later chats and runs, which would have to ask again. */
  note?: string;
}

/** The chat shows links by their names. Whoever agrees to one has not seen where it leads. */
const withoutHiddenAddresses = (text: string): string => text.replace(/\](?:\([^)]*\)?|:\s*\S+)/g, ']');

/** The places of each question that the user has answered, whatever the answer is. */
function placesAskedAbout(messages: readonly ChatMessage[]): AskedPlace[] {
  return messages.flatMap(({ role, text = '', actionArgs, actionName: deed }, at) => {
    // Whoever only runs the plan again has said nothing.
    if (role !== 'user' || deed === 'run_test_plan') return [];
    const { actionName = '', text: asked = '', actionArgs: of } = questionBefore(at, messages) ?? {};
    // A run without a verdict ends with what its user can do, such as to say that the app signs in there.
    const isEndOfRun = of?.synthesized === true;
    // An answer to an earlier run of a plan has its question with it.
    const told = textOf(actionArgs?.question) || (QUESTIONS.has(actionName) || isEndOfRun ? asked : '');
    const question = withoutHiddenAddresses(told);
    const logins = loginsNamedIn(question);
    if (logins.length > 0) return logins.map(host => ({ host, text, question, note: noteOnLogin(host) }));
    return addressesIn(question).map(url => {
      const { host } = new URL(url);
      return { host, text, question, ...(isEndOfRun && { note: noteOnSignIn(host) }) };
    });
  });
}

/** Which logins of apps are their own, and where else agents may sign in, as the user has said in answer to an agent. */
async function findAgreedPlaces(
  { baseDeps: { memoryRepo, authorship }, workplaces }: UserWordsHost,
  { projectId, address, messages }: Pick<Naming, 'projectId' | 'address' | 'messages'>,
  notes: readonly string[],
  secretHosts: string[],
): Promise<string[]> {
  const isAmong = (hosts: string[], { host }: NamedPlace) => isNamedAddress({ hosts }, `http://${host}`);
  const known = notes.flatMap(note => loginsNamedIn(note).filter(login => note === noteOnLogin(login)));
  const asked = placesAskedAbout(messages).filter(({ host }) => !known.includes(host));
  const told = await workplaces.among(asked.filter(place => !isAmong(secretHosts, place)));
  await authorship?.noteWritten(projectId, told.map(workMark));
  const { hosts: noted } = placesIn([address, ...notes]);
  for (const place of asked) {
    const { host, note } = place;
    const isAgreed = told.includes(host) || isAmong(secretHosts, place);
    if (note && isAgreed && !isAmong(noted, place)) await memoryRepo?.upsertUnique?.(projectId, note, 'user');
  }
  return [...known, ...told];
}

/**
 * Where the user has allowed agents to go, which files they may have, and where stored secrets belong. What somebody else
 * has written leads the run that the user starts with it, and nobody else; it opens no file and directs no secret. What
 * cannot be read allows nothing.
 */
export async function readUserPlaces(
  host: UserWordsHost,
  { id, projectId, config }: Pick<ChatSession, 'id' | 'projectId' | 'config'>,
  planText = '',
): Promise<UserPlaces> {
  const { memoryRepo, journalRepo, testPlanV2Repo, authorship } = host.baseDeps;
  const orNone = <Item>(items: Promise<Item[]> | undefined): Promise<Item[]> | Item[] =>
    items?.catch(() => []) ?? [];
  const [messages, proposed, notes, steps, address = '', isShared = false] = await Promise.all([
    orNone(readChat(host, id).then(withoutPasswords)),
    // A new chat begins with what the latest tests propose.
    orNone(
      journalRepo
        ?.list(projectId)
        .then(entries =>
          entries.flatMap(({ smartActions = [], timestamp: at }) =>
            smartActions.map(({ prompt: text }) => ({ text, at })),
          ),
        ),
    ),
    orNone(
      memoryRepo
        ?.list(projectId)
        .then(items => items.filter(({ source }) => source === 'user').map(({ text }) => text)),
    ),
    orNone(
      testPlanV2Repo?.list?.(projectId).then(plans => plans.flatMap(plan => plan.steps).flatMap(stepTexts)),
    ),
    authorship ? authorship.ownAddress(projectId).catch(() => undefined) : config.initialUrl,
    authorship?.isShared(projectId).catch(() => true),
  ]);
  const typed = typedIn(messages, proposed);
  const ownWords = typed.map(withoutQuotations);
  const written = new Set(await authorship?.writtenAmong(projectId, [...notes, ...steps, address]));
  const isOwn = (text: string) => !isShared || written.has(text);
  // Those on logins name apps, which look like addresses.
  const noted = notes.filter(text => isOwn(text) && loginsNamedIn(text).length === 0);
  const told = [...ownWords, ...noted];
  const own = placesIn([...typed, ...told, address, ...steps.filter(isOwn), ...(isShared ? [] : [planText])]);
  // Agents write plans, too, after what pages say. Only in a project without an address they alone say what its app is.
  const ownSteps = steps.filter(text => (address ? written.has(text) : isOwn(text)));
  // A mere address does not say what it is for, and what the user wrote with it may have stayed in another chat.
  const ownNotes = noted.filter(text => /\S\s+\S/.test(text));
  const secretHosts = await findWorkplaces(host, {
    ...{ projectId, address, messages },
    // A proposal may go on where another chat was.
    all: [...textsOf(messages), ...notes, ...steps, config.initialUrl ?? ''],
    own: [...ownWords, ...ownNotes, ...ownSteps],
  });
  const typedPorts = typed.flatMap(text => portsIn(text, address));
  const hostsAskedFor = placesIn([planText, ...textsOf(messages), ...typedPorts, ...told]).hosts;
  const agreed = await findAgreedPlaces(
    host,
    { projectId, address, messages },
    notes.filter(isOwn),
    secretHosts,
  );
  const agreedHosts = agreed.filter(place => loginsNamedIn(place).length === 0);
  // No page of a shop may lead to its "/admin", which sends people elsewhere to sign in.
  const ownStart = (config.isTestPlanReplay && !isShared && config.initialUrl) || '';
  return {
    hosts: [...new Set([...own.hosts, ...hostsAskedFor, ...agreedHosts])],
    hostsAskedFor: [...new Set([...hostsAskedFor, ...agreedHosts])],
    files: own.files,
    secretHosts: [...secretHosts, ...agreed],
    // Another member may have added a path that leads elsewhere. Plans for staging need to know the app all the same.
    entrances: addressesIn(
      [...told, isOwn(address) ? address : (URL.parse(address)?.origin ?? ''), ownStart].join('\n'),
    ),
    ...(isShared && { hasOthersPlans: true }),
  };
}

export const stepTexts = ({ text, verbatimInput = '' }: PlanStep): string[] => [text, verbatimInput];
