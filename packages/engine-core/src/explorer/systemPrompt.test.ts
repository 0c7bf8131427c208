// What an Explorer's model reads before anything else: the system text and the tools of its first request.

import type { IssueRecord, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { ClickTarget, EnvStateMetadata, PageEvents } from '../contracts/browserService.ts';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { IMobileMcpService } from '../contracts/mobileService.ts';
import type { ModelCallOptions, ToolSet } from '../llm/modelClient.ts';
import { buildBrowserActingSection, buildBrowserTroubleSection } from '../prompts/browser/acting.ts';
import { getExtensionPromptSection } from '../prompts/browser/extension.ts';
import { buildPhoneActingSection, PHONE_TROUBLE_PROMPT } from '../prompts/mobile/acting.ts';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
} from '../prompts/testingEmail.ts';
import {
  getMobileRunnerToolSet,
  RUNNER_TOOL_SET,
  RUNNER_TOOL_SET_SNAPSHOT_ONLY,
} from '../tools/runnerToolDefs.ts';
import { newScriptedExplorer } from './scriptedExplorer.fixture.ts';

// The table test below fakes the clock. Doing this after each test brings the real one back even
// when a check has failed.
afterEach(() => vi.useRealTimers());

interface Session {
  config?: Partial<SessionConfig>;
  deps?: Partial<ExplorerDeps>;
}

/**
 * Sends one message through a scripted Explorer and hands back what its first model request held.
 * The console is silenced, and the calls of warn become one string, so that a test can look for a
 * message anywhere in them.
 */
async function firstRequest({ config, deps }: Session) {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  const { explorer, session, stored, requests } = newScriptedExplorer({ deps });
  // This has to happen before sendMessage, whose first turn fixes the system text. The merge is
  // shallow: a mobileConfig given here replaces the whole one that was stored.
  Object.assign(stored.session.config, config);
  await explorer.sendMessage(session, 'Test the shop');
  const { prompt, tools = [] } = requests[0]!;
  return { system: String(prompt[0]!.content), tools, warnings: JSON.stringify(warn.mock.calls) };
}

const inbox = {
  ...{ enabled: true, canCheckInbox: true, source: 'environment' as const },
  ...{ canonicalEmail: 'qa+1@inbox.test', inboxEmail: 'qa@inbox.test' },
};
const wallet = { name: 'Coinbird', manifest_version: 3 };
/**
 * The session with a wallet is given no such service, and read_file is among the tools that it
 * must miss.
 */
const fileReadService = {} as ExplorerDeps['fileReadService'];
const secretsService: ExplorerDeps['secretsService'] = {
  listProjectCredentials: async () => [{ name: 'admin', login: ' ann@shop.test ' }, { name: 'bob' }],
};
/**
 * There is no getActiveDevice, since prepareDevice asks for it only after the first message and
 * these tests send just one. The init brings no screenshot, so takeScreenshot is needed.
 */
const phones = {
  initializeSession: async () => ({
    screenSize: { width: 9, height: 9 },
    initWarnings: [],
    appLaunched: true,
  }),
  takeScreenshot: async () => ({ base64: 'UE5H' }),
  getScreenSize: async () => ({ width: 9, height: 9 }),
  callTool: async () => ({ content: [] }),
} as unknown as IMobileMcpService;
const onPhone = (platform: string): Session => ({
  config: { platform: 'mobile', mobileConfig: { platform } as SessionConfig['mobileConfig'] },
  deps: { mobileMcpService: phones, fileReadService, secretsService },
});

/**
 * The limits are a fifth above what is needed today. Every request of an agent pays for these words: before you raise
 * one, look for what no longer changes what models do.
 */
const sessions: [kind: string, session: Session, maxTokens: number, misses: string[]][] = [
  ['web', { deps: { fileReadService } }, 6800, ['check_email', 'type_project_credential_at', 'switch_tab']],
  [
    'web with an inbox, accounts and roles',
    {
      config: {
        testingEmailPolicy: inbox,
        credentialRoleCatalog: { roles: ['admin'], seeded: ['admin'], busy: [] },
      },
      deps: { fileReadService, secretsService },
    },
    7700,
    ['read_source_document', 'switch_tab'],
  ],
  [
    'web with page outlines and an address of the user',
    { config: { snapshotOnly: true, userProvidedTestEmail: 'ann@home.test', testingEmailPolicy: inbox } },
    6800,
    ['screenshot', 'view_image', 'check_email'],
  ],
  [
    'web with a wallet',
    { config: { extensionPath: '/wallet' }, deps: { getExtensionManifest: async () => wallet } },
    7400,
    ['read_file'],
  ],
  [
    'discovery',
    { deps: { isDiscoveryRun: true, secretsService }, config: { testingEmailPolicy: inbox } },
    4800,
    ['type_project_credential_at', 'upload_file'],
  ],
  ['Android', onPhone('android'), 5300, ['click_at', 'check_email']],
  ['iPhone', onPhone('ios'), 5300, ['mobile_clear_app_data']],
];

// Each row runs one kind of session and checks its size, its tools and its wording. The limit
// covers the system text and the tools as JSON together, because both are sent with the request.
test.each(sessions)('%s: short, and no word of what the session lacks', async (_, session, limit, misses) => {
  // No other day has a longer name, and the prompt begins with it.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-09-30T12:00') });
  const { system, tools } = await firstRequest(session);
  // Providers count one token for 4.2 characters of these texts.
  const tokens = (system.length + JSON.stringify(tools).length) / 4;
  // Dividing by 4 instead of 4.2 errs on the high side: 25,200 characters count as 6,300 tokens
  // here, but 6,000 by the providers' rate.
  expect(tokens).toBeLessThan(limit);
  // The lower bound notices when sections or tools drop out. For a limit of 6800 the count must
  // lie between 3400 and 6800.
  expect(tokens).toBeGreaterThan(limit / 2);

  const names = tools.map(({ name }) => name);
  expect(names).toContain('assistant_v2_report');
  // The inner pattern is met as soon as one tool bears one of the names, so the negation demands
  // that none does. The anchors compare whole names, so "click_at" would not object to a longer
  // name that contains it.
  expect(names).not.toEqual(expect.arrayContaining([expect.stringMatching(`^(?:${misses.join('|')})$`)]));
  expect(unknownWords(system, tools)).toEqual([]);
  // Three line breaks in a row mean a gap of two blank lines between sections. The other two
  // patterns show that a missing value or an object was put into a text.
  expect(system).not.toMatch(/\n{3}|undefined|\[object/);
});

/** What the browser answers besides what stands in the tools themselves. */
const BROWSER_RESULT_FIELDS: (
  | keyof EnvStateMetadata
  | keyof ClickTarget
  | keyof PageEvents
  | keyof NonNullable<ClickTarget['form']>
)[] = [
  'clickTarget',
  'events',
  'isHeldBack',
  'pendingRequests',
  'suggestedFiles',
  'typedIntoField',
  'unmetRequiredFields',
  'valueAfter',
];

type Offered = NonNullable<ModelCallOptions['tools']>;

/** Names of code that neither the session's tools nor their answers know. */
function unknownWords(system: string, tools: Offered): string[] {
  const isDescription = (key: string) => key === 'description';
  const described: string[] = [system];
  // The replacer sees each key at any depth. It moves descriptions over to the prose and drops
  // them from the JSON, since otherwise a name that occurs in a description alone would vouch for
  // itself.
  const declared = JSON.stringify(tools, (key, value) => {
    if (!isDescription(key)) return value;
    described.push(String(value));
    return undefined;
  });
  // Tool names, parameters and allowed values all come out of the JSON as whole words, underscores
  // included. The fields of browser answers count only where click_at is offered, so a phone's
  // prompt that mentions clickTarget fails.
  const known = new Set([
    ...(declared.match(/\w+/g) ?? []),
    'not_configured',
    ...(declared.includes('"click_at"') ? BROWSER_RESULT_FIELDS : []),
  ]);
  // Three shapes count as code: parts joined by underscores as in "switch_tab", camel case as in
  // "clickTarget", and a single lower-case word between backticks. A plain word without backticks
  // is not examined.
  const words = described
    .join('\n')
    .match(/\b[a-z]+(?:_[a-z0-9]+)+\b|\b[a-z]+(?:[A-Z][a-z]+)+\b|(?<=`)[a-z]+(?=`)/g);
  return (words ?? []).filter(word => !known.has(word));
}

/** A Runner is told the same about its browser or phone, but has fewer tools. */
test.each<[string, ToolSet, string[]]>([
  [
    'web',
    RUNNER_TOOL_SET,
    [
      buildBrowserActingSection({ snapshotOnly: false }),
      buildBrowserTroubleSection({ snapshotOnly: false }),
      getExtensionPromptSection(wallet),
      buildTestingEmailPromptSection(inbox, { reader: 'runner' }),
      buildUserProvidedEmailPromptSection('ann@home.test', { reader: 'runner' }),
    ],
  ],
  [
    'web with page outlines',
    RUNNER_TOOL_SET_SNAPSHOT_ONLY,
    [buildBrowserActingSection({ snapshotOnly: true }), buildBrowserTroubleSection({ snapshotOnly: true })],
  ],
  [
    'iPhone',
    getMobileRunnerToolSet('ios'),
    [
      buildPhoneActingSection({ platform: 'ios', visionOnly: false }),
      PHONE_TROUBLE_PROMPT,
      buildTestingEmailPromptSection(inbox, { reader: 'runner', isMobile: true }),
    ],
  ],
])('Runner, %s: no word of another agent', (_, tools, sections) => {
  // Runner tools are kept as a record with Zod schemas, so they are brought into the shape of a
  // request first. With "input" the JSON schema describes what the model has to write, not what
  // parsing makes of it.
  const declared = Object.entries(tools).map(([name, { inputSchema }]) => ({
    type: 'function' as const,
    name,
    inputSchema: z.toJSONSchema(inputSchema, { io: 'input' }),
  }));
  expect(unknownWords(sections.join(''), declared as Offered)).toEqual([]);
});

test('an agent that is to begin at once reads less, and still knows what a plan is', async () => {
  // Measured before the variable is set, so that the two requests differ in nothing else.
  const usual = await firstRequest({ config: { testingEmailPolicy: inbox } });
  vi.stubEnv('ZORVANTA_EXPERIMENT_FAST_START_PROMPT', '1');
  const { system } = await firstRequest({ config: { testingEmailPolicy: inbox } });
  vi.unstubAllEnvs();
  // More than 500 characters must go. The plan section is checked by its heading, because
  // assembleSystemPrompt leaves it in for a fast start.
  expect(system.length).toBeLessThan(usual.system.length - 500);
  expect(system).toContain('═══ TEST PLAN ═══');
});

test('what is the same in every session comes first, and is kept by the provider', async () => {
  const plain = await firstRequest({});
  // "Slow menu" is both dismissed and pending, and must be listed once, as dismissed. "No total"
  // is there as draft and as pending, and must also appear once. "Empty list" carries a
  // dismissedAt and must not appear at all.
  const knownIssues = [
    {
      ...{ title: 'Slow menu', severity: 'low', category: 'ux', url: 'https://shop.test/' },
      ...{ status: 'dismissed', description: 'It opened\nafter 3 s.' },
    },
    { title: 'No total', severity: 'high', category: 'logical', url: '', status: 'draft' },
    // Another chat has met it, too.
    { title: 'Slow menu', severity: 'low', category: 'ux', url: 'https://shop.test/', status: 'pending' },
    { title: 'No total', severity: 'high', category: 'logical', url: '', status: 'pending' },
    // Its agent was wrong about one moment.
    { title: 'Empty list', severity: 'low', category: 'ux', url: '', status: 'dismissed', dismissedAt: 0 },
  ] as IssueRecord[];
  const rich = await firstRequest({
    deps: {
      secretsService,
      issuesRepo: { list: async () => knownIssues, upsert: async () => {} },
      memoryRepo: { list: async () => [{ text: 'Prices are in euros' } as ProjectMemoryItem] } as never,
    },
  });
  // The date closes the prompt, so this is all that a session without notes, accounts or issues
  // reads before it.
  const shared = plain.system.slice(0, plain.system.indexOf('Today is'));
  // An empty beginning would fit any text, so the next check means something only if the shared
  // part is long.
  expect(shared.length).toBeGreaterThan(5000);
  expect(rich.system.startsWith(shared)).toBe(true);
  // Compared letter by letter: accounts stand before notes, and notes before issues. The line
  // break in the description of "Slow menu" has become a blank, and an issue without an address is
  // listed without "at".
  expect(rich.system.slice(shared.length)).toContain(`═══ PROJECT MEMORY ═══
- Credential "admin": sign in as "ann@shop.test", and enter its secret with type_project_credential_at
- Credential "bob": sign in as "bob", and enter its secret with type_project_credential_at
What a note forbids holds at the address that it names, or else everywhere, until the user takes it back. The latest stands first.
**General**:
- Prices are in euros

KNOWN ISSUES:
Reported before, and not judged yet (report those that you meet again, each under its title here):
- "No total" (high, logical)
Dismissed by the user, only as told here and on that server: do not report that again, but say in your summary if your task asks about it. What fails in another way is a defect, with a title of its own:
- "Slow menu" (low, ux) at https://shop.test/: It opened after 3 s.

`);
});

test('the password for an extension follows its setting', () => {
  // The setting is read at each call, so the first text is built while it is stubbed and the
  // second after it is gone.
  vi.stubEnv('ZORVANTA_DEFAULT_EXTENSION_PASSWORD', 'Tulip4!');
  const changed = getExtensionPromptSection(wallet);
  vi.unstubAllEnvs();
  const standard = getExtensionPromptSection(wallet);
  expect(changed).toBe(standard.replaceAll('Rosebush7?', 'Tulip4!'));
  // Were the setting ignored and the standard password absent from the text, replaceAll would
  // change nothing and the check above would still pass. This one would not.
  expect(changed).not.toBe(standard);
});

test('a failing service costs its section and a warning, not the turn', async () => {
  // Rejects anew at each call, for the manifest and the sample files alike. The turn must still
  // reach the model, with one warning text for each of the two.
  const fail = () => Promise.reject(new Error('disk'));
  const { system, warnings } = await firstRequest({
    config: { extensionPath: '/wallet' },
    deps: { getExtensionManifest: fail, sampleFilesService: { list: fail } },
  });
  expect(system).toContain('TEST PLAN');
  expect(warnings).toContain('Failed to fetch sample files');
  expect(warnings).toContain('Failed to read extension manifest');
});
