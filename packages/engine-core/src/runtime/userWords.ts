// What the user has written, and nobody else: in the chat, in the project's memory and settings, and in its plans.
import type { ChatMessage, ChatSession, PlanStep } from '@zorvanta/shared-types';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { ChatRepo, IAuthorship, JournalRepo, MemoryRepo, TestPlanRepo } from '../contracts/services.ts';
import { addressesIn } from '../scope/addressesInText.ts';
import { placesIn } from '../scope/userPlaces.ts';

export interface UserWordsHost {
  readonly baseDeps: {
    chatRepo: Pick<ChatRepo, 'listMessages'>;
    memoryRepo?: Pick<MemoryRepo, 'list'>;
    journalRepo?: Pick<JournalRepo, 'list'> | null;
    testPlanV2Repo?: Partial<Pick<TestPlanRepo, 'list'>>;
    authorship?: IAuthorship;
    spawnedByCoordinator?: boolean;
  };
}

const textsOf = (messages: readonly ChatMessage[]): string[] =>
  messages.flatMap(({ role, text }) => (role === 'user' && text ? [text] : []));

export const readUserMessages = async (host: UserWordsHost, sessionId: string): Promise<string[]> =>
  textsOf(await readChat(host, sessionId));

/** An agent that was sent out hears the user through the one that sent it. */
async function readChat({ baseDeps }: UserWordsHost, sessionId: string): Promise<ChatMessage[]> {
  const end = sessionId.lastIndexOf(':');
  const chatId = baseDeps.spawnedByCoordinator && end > 0 ? sessionId.slice(0, end) : sessionId;
  return baseDeps.chatRepo.listMessages(chatId, { withOutlines: false });
}

const OF_BUTTON =
  /^(?:\[retest:|Approved\. (?:Only test|Test only) these areas:|Test the following areas next:)/;

/** Buttons send words of agents, who may have them from a page, or put them into the message box. */
function typedIn(messages: readonly ChatMessage[], proposed: readonly string[] = []): string[] {
  const offered = messages.flatMap(({ actionArgs }) => {
    const { suggestions } = (actionArgs?.data ?? {}) as { suggestions?: { text?: string }[] };
    return Array.isArray(suggestions) ? suggestions.map(({ text }) => text) : [];
  });
  const texts = [...new Set([...offered, ...proposed])].flatMap(text => text?.trim() || []);
  return textsOf(messages)
    .filter(text => !OF_BUTTON.test(text))
    .map(text => texts.reduce((rest, each) => rest.replaceAll(each, ' '), text))
    .filter(text => text.trim());
}

/** People paste what others write to them, which leads no password anywhere: 'She says "I can't log in on https://…"' */
const withoutQuotations = (text: string): string =>
  text.replace(/^[ \t]*>.*$/gm, '').replace(/(?:"|“|„|«)[^"“”„«»\n]*\s[^"“”„«»\n]*(?:"|“|”|»)/g, '');

/** What the user has written letter by letter. */
export const readTypedMessages = async (host: UserWordsHost, sessionId: string): Promise<string[]> =>
  typedIn(await readChat(host, sessionId));

/** What the user has named in one chat counts for the project's plans as well. */
const namedMark = (host: string): string => `named://${host}`;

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
    orNone(readChat(host, id)),
    // A new chat begins with what the latest tests propose.
    orNone(
      journalRepo
        ?.list(projectId)
        .then(entries =>
          entries.flatMap(({ smartActions = [] }) => smartActions.map(({ prompt }) => prompt)),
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
  await authorship?.noteWritten(projectId, placesIn(ownWords).hosts.map(namedMark));
  const planHosts = placesIn(steps).hosts;
  const marks = planHosts.map(namedMark);
  const written = new Set(await authorship?.writtenAmong(projectId, [...notes, ...steps, ...marks, address]));
  const isOwn = (text: string) => !isShared || written.has(text);
  const told = [...ownWords, ...notes.filter(isOwn)];
  const said = [...told, address];
  const own = placesIn([...typed, ...said, ...steps.filter(isOwn), ...(isShared ? [] : [planText])]);
  return {
    hosts: [...new Set([...own.hosts, ...placesIn([planText, ...textsOf(messages)]).hosts])],
    files: own.files,
    // Agents write plans, too, after what pages say. Only in a project without an address they alone say what its app is.
    secretHosts: [
      ...new Set([
        ...placesIn([...said, ...steps.filter(text => (address ? written.has(text) : isOwn(text)))]).hosts,
        ...planHosts.filter(host => written.has(namedMark(host))),
      ]),
    ],
    // Another member may have added a path that leads elsewhere.
    entrances: addressesIn([...told, isOwn(address) ? address : ''].join('\n')),
    ...(isShared && { hasOthersPlans: true }),
  };
}

export const stepTexts = ({ text, verbatimInput = '' }: PlanStep): string[] => [text, verbatimInput];
