// What the user has written, and nobody else: in the chat, in the project's memory and settings, and in its plans.
import type { ChatSession, PlanStep } from '@zorvanta/shared-types';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { ChatRepo, IAuthorship, MemoryRepo, TestPlanRepo } from '../contracts/services.ts';
import { placesIn } from '../scope/userPlaces.ts';

export interface UserWordsHost {
  readonly baseDeps: {
    chatRepo: Pick<ChatRepo, 'listMessages'>;
    memoryRepo?: Pick<MemoryRepo, 'list'>;
    testPlanV2Repo?: Partial<Pick<TestPlanRepo, 'list'>>;
    authorship?: IAuthorship;
    spawnedByCoordinator?: boolean;
  };
}

/** The messages of this chat. An agent that was sent out hears the user through the one that sent it. */
export async function readUserMessages({ baseDeps }: UserWordsHost, sessionId: string): Promise<string[]> {
  const end = sessionId.lastIndexOf(':');
  const chatId = baseDeps.spawnedByCoordinator && end > 0 ? sessionId.slice(0, end) : sessionId;
  const messages = await baseDeps.chatRepo.listMessages(chatId, { withOutlines: false });
  return messages.flatMap(({ role, text }) => (role === 'user' && text ? [text] : []));
}

/** Buttons send words of agents, who may have them from a page. */
const OF_BUTTON = /^(?:\[retest:|Approved\. Only test these areas:)/;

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
  const { memoryRepo, testPlanV2Repo, authorship } = host.baseDeps;
  const orNone = (texts: Promise<string[]> | undefined) => texts?.catch(() => []) ?? [];
  const [messages, notes, steps, address = '', isShared = false] = await Promise.all([
    orNone(readUserMessages(host, id)),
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
  const typed = messages.filter(text => !OF_BUTTON.test(text));
  await authorship?.noteWritten(projectId, placesIn(typed).hosts.map(namedMark));
  const planHosts = placesIn(steps).hosts;
  const marks = planHosts.map(namedMark);
  const written = new Set(await authorship?.writtenAmong(projectId, [...notes, ...steps, ...marks]));
  const isOwn = (text: string) => !isShared || written.has(text);
  const said = [...typed, ...notes.filter(isOwn), address];
  const own = placesIn([...said, ...steps.filter(isOwn), ...(isShared ? [] : [planText])]);
  return {
    hosts: [...new Set([...own.hosts, ...placesIn([planText, ...messages]).hosts])],
    files: own.files,
    // Agents write plans, too, after what pages say. Only in a project without an address they alone say what its app is.
    secretHosts: [
      ...new Set([
        ...placesIn([...said, ...steps.filter(text => (address ? written.has(text) : isOwn(text)))]).hosts,
        ...planHosts.filter(host => written.has(namedMark(host))),
      ]),
    ],
    ...(isShared && { hasOthersPlans: true }),
  };
}

export const stepTexts = ({ text, verbatimInput = '' }: PlanStep): string[] => [text, verbatimInput];
