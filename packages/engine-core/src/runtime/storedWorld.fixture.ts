// What the application keeps, in memory, for tests of agents that need stores.
import type {
  AppMap,
  ChatMessage,
  ChatSession,
  CredentialRecord,
  IssueRecord,
  JournalEntry,
  ProjectMemoryItem,
  ProjectRecord,
  SessionConfig,
  TestPlanRecord,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import { nameForLogin } from '../accounts/projectCredentials.ts';
import type { AgentDependencies } from '../contracts/coordinator.ts';
import type { ServerSignIn } from '../contracts/services.ts';

/** Everything that survives the application. Tests fill it beforehand and look into it afterwards. */
export class StoredWorld {
  /**
   * The key is the id of the session, and saving replaces the stored object, so a test reads a
   * session again after a write.
   */
  readonly sessions = new Map<string, ChatSession>();
  /**
   * The messages of all chats share this one list and are told apart by `sessionId`.
   */
  readonly messages: ChatMessage[] = [];
  readonly issues = new Map<string, IssueRecord>();
  /**
   * Not readonly, because `delete` puts a new array here. A reference that a test took earlier
   * still shows the deleted item.
   */
  memory: ProjectMemoryItem[] = [];
  /**
   * Newest first, because `append` puts entries at the front. Entries that a test fills in should
   * follow the same order.
   */
  readonly journal: JournalEntry[] = [];
  readonly plans = new Map<string, TestPlanRecord>();
  readonly runs = new Map<string, TestPlanV2Run>();
  /**
   * The key is the name of the credential. The value does not repeat it, so whatever lists
   * credentials has to add the name from the key.
   */
  readonly credentials = new Map<string, Pick<CredentialRecord, 'secret' | 'login'>>();
  siteSignIn: ServerSignIn | undefined;
  appMap: AppMap | null = null;
  project: ProjectRecord = {
    id: 'p1',
    name: 'Shop',
    defaultUrl: 'https://shop.test/',
    createdAt: 1,
    updatedAt: 1,
  };

  /**
   * Begins with one session, `chat`, in project `p1`, whose id matches `project`. The given config
   * is spread last and wins over the defaults, even where a key is explicitly undefined.
   */
  constructor(config: Partial<SessionConfig> = {}) {
    this.sessions.set('chat', {
      id: 'chat',
      projectId: 'p1',
      title: 'Shop',
      kind: 'assistant_v2',
      createdAt: 1,
      updatedAt: 1,
      isArchived: false,
      status: 'idle',
      config: {
        model: 'test:model',
        screenWidth: 1280,
        screenHeight: 720,
        initialUrl: 'https://shop.test/',
        ...config,
      },
    });
  }

  /**
   * Looks the session up at each read, since `upsertSession` and `updateSessionFields` put another
   * object into the map. The cast holds as long as nobody removes `chat`.
   */
  get session(): ChatSession {
    return this.sessions.get('chat') as ChatSession;
  }
}

/**
 * Builds the `change` operation for issues and plans. There is no await between reading and
 * writing, so two changes of one record cannot interleave, and the second sees what the first has
 * stored. An unknown id gives null without calling `edit`.
 */
const changeIn =
  <T>(records: Map<string, T>) =>
  async (id: string, edit: (stored: T) => T): Promise<T | null> => {
    const stored = records.get(id);
    if (!stored) return null;
    const changed = edit(stored);
    records.set(id, changed);
    return changed;
  };

/** `moment` is told each wait for the store. */
export function repositoriesOf(
  store: StoredWorld,
  moment: (name: string) => Promise<void>,
): Pick<
  AgentDependencies,
  | 'chatRepo'
  | 'memoryRepo'
  | 'issuesRepo'
  | 'journalRepo'
  | 'appMapRepo'
  | 'projectsRepo'
  | 'testPlanV2Repo'
  | 'testPlanV2RunRepo'
  | 'secretsService'
> {
  /** Like a real one, the store hands out copies, and takes its time. */
  const stored = <Repo extends object>(name: string, repo: Repo): Repo =>
    new Proxy(repo, {
      // Whatever key is read, the caller gets an async function. A repository wrapped here may
      // therefore hold methods but no plain values.
      get(target, key) {
        const operation = Reflect.get(target, key) as (...args: unknown[]) => unknown;
        return async (...args: unknown[]) => {
          // Arguments are copied before the wait, so what the caller does to its object afterwards
          // does not reach the store. Functions, such as the edit given to `change`, cannot be
          // cloned and are passed as they are.
          const given = args.map(each => (typeof each === 'function' ? each : structuredClone(each)));
          // The name is built like `chat.addMessage`. The store is still untouched here, so a test
          // can hold a write back by leaving the promise pending, or make it fail by rejecting.
          await moment(`${name}.${String(key)}`);
          return structuredClone(await operation.apply(target, given));
        };
      },
    });
  // Leaves the secrets out. An entry without a login is listed with its name alone, not with an
  // undefined `login`.
  const listedCredentials = () =>
    [...store.credentials].map(([name, { login }]) => ({ name, ...(login && { login }) }));

  return {
    chatRepo: stored('chat', {
      getSession: async (id: string) => store.sessions.get(id) ?? null,
      // `void` drops the map that `set` returns. Without it, the wrapper would clone the whole map
      // and hand it to the caller.
      upsertSession: async (session: ChatSession) => void store.sessions.set(session.id, session),
      async updateSessionFields(id: string, fields: Partial<ChatSession>) {
        const session = store.sessions.get(id);
        // The merge is shallow: a `config` among the fields replaces the whole stored config. An
        // unknown id changes nothing.
        if (session) store.sessions.set(id, { ...session, ...fields });
      },
      async addMessage(message: ChatMessage) {
        const index = store.messages.findIndex(({ id }) => id === message.id);
        // A known id is replaced in place, and a new one is appended. With messages a and b
        // stored, saving b again overwrites index 1, while c is inserted at index 2, where nothing
        // is removed.
        store.messages.splice(index < 0 ? store.messages.length : index, 1, message);
      },
      async changeMessage(_sessionId: string, id: string, change: (stored: ChatMessage) => ChatMessage) {
        const index = store.messages.findIndex(message => message.id === id);
        // For an unknown id the index is -1, which reads as undefined and leads to the null below.
        const stored = store.messages[index];
        if (!stored) return null;
        store.messages[index] = change(stored);
        return store.messages[index];
      },
      // Without `newest`, `slice(-0)` equals `slice(0)` and returns the whole chat; with 2 it
      // returns the last two. `filter` has already made a new array, so sorting leaves the stored
      // order alone.
      listMessages: async (id: string, { newest = 0 }: { newest?: number } = {}) =>
        store.messages
          .filter(({ sessionId }) => sessionId === id)
          .sort((one, other) => one.timestamp - other.timestamp)
          .slice(-newest),
    }),
    memoryRepo: stored('memory', {
      list: async () => store.memory,
      upsert: async (item: ProjectMemoryItem) => void store.memory.push(item),
      async upsertUnique(projectId: string, text: string, source: ProjectMemoryItem['source']) {
        const item = { id: `m${store.memory.length}`, projectId, text, source, createdAt: 1, updatedAt: 1 };
        store.memory.push(item);
        return item;
      },
      async delete(id: string) {
        store.memory = store.memory.filter(item => item.id !== id);
      },
      upsertVerified: async (item: ProjectMemoryItem) => void store.memory.push(item),
    }),
    issuesRepo: stored('issues', {
      list: async () => [...store.issues.values()],
      upsert: async (issue: IssueRecord) => void store.issues.set(issue.id, issue),
      change: changeIn(store.issues),
      async decide(issue: IssueRecord, status: 'dismissed' | 'confirmed') {
        // The stored issue wins over the one passed in, which counts only if none is stored under
        // its id.
        const stored = store.issues.get(issue.id) ?? issue;
        // Confirming keeps the time of an earlier dismissal.
        const dismissedAt = status === 'dismissed' ? Date.now() : stored.dismissedAt;
        store.issues.set(issue.id, { ...stored, status, dismissedAt, updatedAt: Date.now() });
      },
    }),
    journalRepo: stored('journal', {
      async append(_projectId: string, entry: JournalEntry) {
        const known = store.journal.findIndex(({ id }) => id === entry.id);
        // An entry with a known id is taken out first, so that it moves to the front instead of
        // standing there twice.
        if (known >= 0) store.journal.splice(known, 1);
        store.journal.unshift(entry);
      },
      list: async (_projectId: string, limit = 20) => store.journal.slice(0, limit),
      // Filters before it cuts, so the limit counts entries of this session and not those of
      // others.
      listForSession: async (_projectId: string, sessionId: string, limit: number) =>
        store.journal.filter(entry => entry.sessionId === sessionId).slice(0, limit),
    }),
    appMapRepo: stored('appMap', {
      get: async () => store.appMap,
      async save(_projectId: string, map: AppMap) {
        store.appMap = map;
      },
    }),
    projectsRepo: stored('projects', {
      get: async () => store.project,
      async updateDefaultUrl(_projectId: string, defaultUrl: string) {
        store.project = { ...store.project, defaultUrl };
      },
    }),
    testPlanV2Repo: stored('plans', {
      list: async () => [...store.plans.values()],
      listLabels: async () => [{ id: 'smoke', name: 'Smoke' }],
      get: async (id: string) => store.plans.get(id) ?? null,
      upsert: async (plan: TestPlanRecord) => void store.plans.set(plan.id, plan),
      change: changeIn(store.plans),
    }),
    testPlanV2RunRepo: stored('runs', {
      // A map keeps the order of first insertion, so the run that was added last comes first.
      // Saving an existing run again does not move it.
      list: async (testPlanId: string) =>
        [...store.runs.values()].filter(run => run.testPlanId === testPlanId).reverse(),
      get: async (id: string) => store.runs.get(id),
      upsert: async (run: TestPlanV2Run) => void store.runs.set(run.id, run),
    }),
    secretsService: stored('secrets', {
      listProjectCredentials: async () => listedCredentials(),
      getProjectCredentialsWithSecrets: async () =>
        [...store.credentials].map(([name, credential]) => ({ name, ...credential })),
      // An empty array makes `flatMap` drop the credential, so what remains are those whose secret
      // occurs in the text.
      findProjectSecrets: async (_projectId: string, text: string) =>
        [...store.credentials].flatMap(([name, { secret }]) =>
          text.includes(secret) ? { name, secret } : [],
        ),
      async getProjectCredentialSecret(_projectId: string, name: string) {
        const credential = store.credentials.get(name);
        // Inside the async method this becomes a rejection, which passes through the wrapper to
        // the caller.
        if (!credential) throw new Error(`No credential named ${name}`);
        return credential.secret;
      },
      async upsertProjectCredential(_projectId: string, login: string, secret: string, replacedAs?: string) {
        // The login serves to find the name, in view of the credentials that exist already. That
        // name decides whether an entry is replaced or added.
        const name = nameForLogin(login, listedCredentials());
        const replaced = store.credentials.get(name);
        // Must come before the new secret is written. The old secret moves to the name
        // `replacedAs`, without its login; if no such name is given, it is overwritten.
        if (replaced && replacedAs) store.credentials.set(replacedAs, { secret: replaced.secret });
        // Spreading the existing entry keeps its login while the secret changes.
        store.credentials.set(name, { ...store.credentials.get(name), secret });
      },
      async setSiteSignIn(_projectId: string, signIn: ServerSignIn) {
        store.siteSignIn = signIn;
      },
    }),
  };
}
