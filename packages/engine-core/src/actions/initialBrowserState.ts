import type { BrowserSessionConfig, EnvState, IComputerUseService } from '../contracts/browserService.ts';
import { getPlatformInfo } from '../ground/hostPlatform.ts';
import { extractFirstUrl, extractUrlFromMemory } from '../tools/browserTools.ts';
import { withoutNamedSecrets } from './namedSecrets.ts';

export interface InitialBrowserStateOptions {
  computerUseService: Pick<IComputerUseService, 'invoke'>;
  sessionId: string;
  config: BrowserSessionConfig;
  projectId?: string;
  signal?: AbortSignal;
  /** Where the address is looked for first: the user's message, or the first step of a plan. */
  sourceText: string;
  memoryItems: readonly { text: string }[];
  isFirstMessage: boolean;
  sourceLabel: 'message' | 'step';
  logPrefix: string;
}

/**
 * Opens the application under test when a conversation begins, else looks at the page as it is. The agents take the
 * text apart again by its lines, so their form is fixed.
 */
export async function resolveInitialBrowserState(
  options: InitialBrowserStateOptions,
): Promise<{ env: EnvState; contextText: string; isLoaded?: true }> {
  const { computerUseService, sessionId, projectId, signal, sourceText, memoryItems } = options;
  const { sourceLabel, logPrefix } = options;
  const config = projectId ? { ...options.config, projectId } : options.config;
  const named = extractFirstUrl(sourceText);
  // Where the app has an address, what the project remembers may name any other site.
  const hasApp = config.initialUrl !== undefined && config.initialUrl !== 'about:blank';
  const target = named ?? (hasApp ? undefined : extractUrlFromMemory(memoryItems));
  const source = named ? sourceLabel : 'memory';

  if (!target || !options.isFirstMessage || config.extensionPath) {
    const args = { fullSnapshot: true, beginsTurn: true };
    const env = await computerUseService.invoke({ sessionId, action: 'screenshot', args, config }, signal);
    const extensionLines = config.extensionPath && target ? describeExtensionSession(target) : [];
    return { env, contextText: describePage([...extensionLines, `Current URL: ${env.url}`], env) };
  }

  console.log(`[${logPrefix}] Auto-navigating to URL (from ${source}):`, withoutNamedSecrets(target));
  const args = { url: target, beginsTurn: true };
  const env = await computerUseService.invoke({ sessionId, action: 'navigate', args, config }, signal);
  const arrival = env.url === target ? `Current URL: ${env.url}` : `[Redirected to: ${env.url}]`;
  return {
    env,
    isLoaded: true,
    contextText: describePage([`[Auto-navigated to: ${target} (from ${source})]`, arrival], env),
  };
}

/** What fails while an app opens often shows nowhere else, and no later action tells it again. */
function describePage(
  lines: string[],
  { aiSnapshot, metadata: { note, events = {} } = {} }: EnvState,
): string {
  const news = [
    ...(note ? [`Note: ${note}`] : []),
    ...(Object.keys(events).length > 0 ? [`Events: ${JSON.stringify(events)}`] : []),
  ];
  const text = [...lines, `OS: ${getPlatformInfo().osName}`, ...news].join('\n');
  return aiSnapshot ? `${text}\nPage snapshot:\n${aiSnapshot}\n` : text;
}

/** Only the agent can tell whether its task needs the extension, which has to be set up first. */
const describeExtensionSession = (target: string): string[] => [
  '[Extension session — a browser extension is loaded on tab 1]',
  `[Target URL: ${target} — use navigate to open it in main tab]`,
  '[Decide: does your task require the extension? If YES (wallet connect, sign, approve), complete extension setup on tab 1 first. If NO (UI testing, layout, navigation), navigate to the target URL immediately.]',
];
