import type { IssueRecord, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { ClickTarget, EnvStateMetadata, PageEvents } from '../contracts/browserService.ts';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { ToolSet } from '../llm/modelClient.ts';
import { getExtensionPromptSection } from '../prompts/browser/extension.ts';
import { getFailureHandlingPrompt } from '../prompts/browser/failureHandling.ts';
import { SNAPSHOT_ONLY_PROMPT } from '../prompts/browser/snapshotOnly.ts';
import { getBrowserTargetingPolicyPrompt } from '../prompts/browser/targeting.ts';
import { getMobileFailureHandlingPrompt } from '../prompts/mobile/failureHandling.ts';
import { getMobilePlatformPromptSection } from '../prompts/mobile/interaction.ts';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
} from '../prompts/testingEmail.ts';
import {
  AGENT_TOOL_SET,
  AGENT_TOOL_SET_SNAPSHOT_ONLY,
  getMobileAgentToolSet,
} from '../tools/agentToolDefs.ts';
import {
  getMobileRunnerToolSet,
  RUNNER_TOOL_SET,
  RUNNER_TOOL_SET_SNAPSHOT_ONLY,
} from '../tools/runnerToolDefs.ts';
import { assembleSystemPrompt, type SystemPromptContext } from './systemPrompt.ts';

const inbox = {
  enabled: true,
  canonicalEmail: 'qa+1@inbox.test',
  inboxEmail: 'qa@inbox.test',
  canCheckInbox: true,
  source: 'environment' as const,
};
const wallet = { name: 'Coinbird', manifest_version: 3 };

interface Session extends Partial<Omit<SystemPromptContext, 'config'>> {
  config?: Partial<SessionConfig>;
  deps?: Partial<ExplorerDeps>;
}

function assemble({ config, deps = {}, ...context }: Session = {}) {
  const log = vi.fn();
  const runtime = { baseDeps: deps as ExplorerDeps, log };
  const prompt = assembleSystemPrompt(runtime, {
    config: { model: '', screenWidth: 0, screenHeight: 0, testingEmailPolicy: inbox, ...config },
    isMobile: false,
    snapshotOnly: false,
    fastStart: false,
    memoryItems: [],
    credentials: [],
    knownIssues: [],
    ...context,
  });
  return { prompt, log };
}

const discovery = { deps: { isDiscoveryRun: true } };
const android = { isMobile: true, devicePlatform: 'android' };
const withWallet = {
  config: { extensionPath: '/wallet' },
  deps: { getExtensionManifest: async () => wallet },
};
const withFiles = {
  deps: {
    sampleFilesService: { list: async () => [{ name: 'a', absolutePath: '/samples/a.pdf', mimeTypes: [] }] },
  },
};

const START = ['GOAL', 'CORE RULES', 'SECURITY BOUNDARIES'];
const WEB = ['BROWSER TARGETING POLICY', 'ACTION NARRATION', 'FAILURE HANDLING'];
const PLAN = ['TEST PLAN FORMAT', 'DYNAMIC VALUES', 'SELF-REFLECTION'];
const PHONE = ['MOBILE INTERACTION', 'SCROLLING', 'ACTION NARRATION', 'FAILURE HANDLING'];
const END = ['EXPLORATION', ...PLAN, 'QUALITY OBSERVATION'];
const DISCOVERY = 'DISCOVERY MODE — NO STATE-CHANGING ACTIONS';

interface Kind {
  kind: string;
  session: Session;
  headings: string[];
  tools: ToolSet;
}

const kinds: Kind[] = [
  {
    kind: 'web',
    session: withFiles,
    headings: [...START, 'REGISTRATION EMAIL POLICY', ...WEB, 'SAMPLE FILES', 'TAB MANAGEMENT', ...END],
    tools: AGENT_TOOL_SET,
  },
  {
    kind: 'web with page outlines and an address of the user',
    session: { snapshotOnly: true, config: { userProvidedTestEmail: 'ann@home.test' } },
    headings: [
      ...START,
      'USER-PROVIDED REGISTRATION EMAIL',
      'BROWSER TARGETING POLICY',
      'ACTION NARRATION',
      'SNAPSHOT-ONLY MODE',
      'FAILURE HANDLING',
      'TAB MANAGEMENT',
      ...END,
    ],
    tools: AGENT_TOOL_SET_SNAPSHOT_ONLY,
  },
  {
    kind: 'web with a wallet, without an inbox',
    session: { ...withWallet, config: { ...withWallet.config, testingEmailPolicy: undefined } },
    headings: [...START, ...WEB, 'CHROME EXTENSION TESTING', ...END],
    tools: AGENT_TOOL_SET,
  },
  {
    kind: 'discovery',
    session: discovery,
    headings: [
      'GOAL',
      DISCOVERY,
      'CORE RULES',
      'SECURITY BOUNDARIES',
      ...WEB,
      'TAB MANAGEMENT',
      ...PLAN,
      'DISCOVERED AREAS',
      'QUALITY OBSERVATION',
    ],
    tools: AGENT_TOOL_SET,
  },
  {
    kind: 'Android',
    session: android,
    headings: [...START, 'REGISTRATION EMAIL POLICY', ...PHONE, ...END],
    tools: getMobileAgentToolSet('android'),
  },
  {
    kind: 'iPhone',
    session: {
      isMobile: true,
      devicePlatform: 'ios',
      config: { mobileConfig: { mobileAgentMode: 'vision' } },
    },
    headings: [...START, 'REGISTRATION EMAIL POLICY', ...PHONE, ...END],
    tools: getMobileAgentToolSet('ios'),
  },
  {
    kind: 'fast start',
    session: { fastStart: true },
    headings: ['BROWSER TARGETING POLICY', 'ACTION NARRATION'],
    tools: AGENT_TOOL_SET,
  },
  {
    kind: 'fast start of a discovery',
    session: { fastStart: true, snapshotOnly: true, ...discovery },
    headings: ['BROWSER TARGETING POLICY', 'ACTION NARRATION', DISCOVERY],
    tools: AGENT_TOOL_SET_SNAPSHOT_ONLY,
  },
  {
    kind: 'fast start on a phone',
    session: { fastStart: true, ...android },
    headings: ['ACTION NARRATION'],
    tools: getMobileAgentToolSet('android'),
  },
];

test.each(kinds)('$kind: sections in order, and no word of another session', async kind => {
  const prompt = await assemble(kind.session).prompt;
  expect(Array.from(prompt.matchAll(/^═══ (.+) ═══$/gm), ([, title]) => title)).toEqual(kind.headings);
  expect(unknownWords(prompt, kind.tools)).toEqual([]);
  expect(prompt).not.toMatch(/\n{4}|undefined|\[object/);
  expect(prompt.endsWith('\n\n')).toBe(true);
});

/** A Runner is told the same about its browser or phone, but has fewer tools. */
test.each<[string, ToolSet, string[]]>([
  [
    'web',
    RUNNER_TOOL_SET,
    [
      getBrowserTargetingPolicyPrompt({ snapshotOnly: false }),
      getFailureHandlingPrompt(),
      getExtensionPromptSection(wallet),
      buildTestingEmailPromptSection(inbox, { reader: 'runner' }),
      buildUserProvidedEmailPromptSection('ann@home.test', { reader: 'runner' }),
    ],
  ],
  [
    'web with page outlines',
    RUNNER_TOOL_SET_SNAPSHOT_ONLY,
    [SNAPSHOT_ONLY_PROMPT, getFailureHandlingPrompt(undefined, { snapshotOnly: true })],
  ],
  [
    'iPhone',
    getMobileRunnerToolSet('ios'),
    [
      getMobilePlatformPromptSection(false, 'ios'),
      getMobileFailureHandlingPrompt(),
      buildTestingEmailPromptSection(inbox, { reader: 'runner', isMobile: true }),
    ],
  ],
])('Runner, %s: no word of another agent', (_, tools, sections) => {
  expect(unknownWords(sections.join(''), tools)).toEqual([]);
});

/** What the browser answers besides what stands in the tools themselves. */
const BROWSER_RESULT_FIELDS: (
  | keyof EnvStateMetadata
  | keyof ClickTarget
  | keyof PageEvents
  | keyof NonNullable<ClickTarget['form']>
)[] = [
  'accept',
  'availableOptions',
  'clickTarget',
  'ariaDisabled',
  'disabled',
  'nativeDisabled',
  'elementType',
  'fileCount',
  'inert',
  'isHeldBack',
  'multiple',
  'pendingRequests',
  'suggestedFiles',
  'unmetRequiredFields',
  'valueAfter',
  'valueBefore',
];
const STATUSES = ['observation_required'];

/** Names of code that neither the session's tools nor their answers know. */
function unknownWords(prompt: string, tools: ToolSet): string[] {
  const schemas = Object.values(tools).map(({ inputSchema }) =>
    JSON.stringify(z.toJSONSchema(inputSchema as z.ZodType, { io: 'input' }), (key, value) =>
      key === 'description' ? undefined : value,
    ),
  );
  const known = new Set([
    ...Object.keys(tools),
    ...(schemas.join(' ').match(/\w+/g) ?? []),
    ...STATUSES,
    ...('click_at' in tools ? BROWSER_RESULT_FIELDS : []),
  ]);
  const words = prompt.match(/\b[a-z]+(?:_[a-z0-9]+)+\b|\b[a-z]+(?:[A-Z][a-z]+)+\b|(?<=`)[a-z]+(?=`)/g);
  return (words ?? []).filter(word => !known.has(word));
}

test('a session without screenshots is never sent to coordinates, an iPhone never to a BACK button', async () => {
  const outlines = await assemble({ snapshotOnly: true }).prompt;
  expect(outlines.match(/.*(?:coordinates|screenshots?\b).*/g)).toEqual([
    'You are using a page snapshot/accessibility tree, not visual screenshots.',
    '- Do NOT use x/y coordinates in snapshot-only mode; request a fresh snapshot if refs are stale.',
    expect.stringContaining('[Between screenshots]'),
  ]);
  const phone = await assemble({ isMobile: true, devicePlatform: 'ios' }).prompt;
  expect(phone).not.toMatch(/press_button\W+BACK|"BACK"/);
});

test('the key for selecting more follows the host, the password for an extension its setting', () => {
  expect(getFailureHandlingPrompt('darwin')).toContain('`modifiers` ["Meta"] (Cmd+click)');
  expect(getFailureHandlingPrompt('win32')).toContain('`modifiers` ["Control"] (Ctrl+click)');

  vi.stubEnv('ZORVANTA_DEFAULT_EXTENSION_PASSWORD', 'Tulip4!');
  const changed = getExtensionPromptSection(wallet);
  vi.unstubAllEnvs();
  const standard = getExtensionPromptSection(wallet);
  expect(changed).toBe(standard.replaceAll('Rosebush7?', 'Tulip4!'));
  expect(changed).not.toBe(standard);
});

test('advice to repeat a click is given only where its effect is known', () => {
  expect(getFailureHandlingPrompt()).toContain('do NOT retry the same click+wait');
  vi.stubEnv('ZORVANTA_CLICK_EFFECT_SIGNAL', '1');
  expect(getFailureHandlingPrompt()).toContain('Re-perform the action ONCE');
  vi.unstubAllEnvs();
});

test('a failing service costs its section and a warning, not the turn', async () => {
  const fail = async () => {
    throw new Error('disk');
  };
  const { prompt, log } = assemble({
    config: { extensionPath: '/wallet' },
    deps: { getExtensionManifest: fail, sampleFilesService: { list: fail } },
  });
  expect(await prompt).toContain('No browser extension is loaded.');
  expect(log.mock.calls.map(([, , message]) => message)).toEqual([
    'Failed to fetch sample files',
    'Failed to read extension manifest',
  ]);
});

test('what the project knows: accounts with the tool of the platform, and judged issues', async () => {
  const credentials = [{ name: 'admin', login: ' ann@shop.test ' }, { name: 'bob' }];
  const knownIssues = [
    { title: 'Slow menu', severity: 'low', category: 'ux', url: 'https://shop.test/', status: 'dismissed' },
  ] as IssueRecord[];
  const memoryItems = [{ text: 'Prices are in euros' } as ProjectMemoryItem];

  const web = await assemble({ credentials, knownIssues }).prompt;
  expect(web).toContain(`PROJECT MEMORY:

- Stored credential for role "admin": sign in as "ann@shop.test" — type that login into the email/username field, then use type_project_credential_at for the password
- Stored credential: "bob" (use type_project_credential_at)

KNOWN ISSUES (do not re-report):
Dismissed (false positives):
- "Slow menu" (low, ux) at https://shop.test/

`);
  expect(await assemble({ ...android, credentials, fastStart: true }).prompt).toContain(
    '(use mobile_type_credential)',
  );
  expect(await assemble({ memoryItems }).prompt).toContain(
    '- Prices are in euros\n\n- No credentials stored\n',
  );
  expect(await assemble().prompt).toContain('(empty - no memories or credentials stored)');
});
