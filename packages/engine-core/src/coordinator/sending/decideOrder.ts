// What is decided before an Explorer goes out: whether it should, and how it has to approach its area.
import {
  type AppMap,
  type AreaIntent,
  type ChatSession,
  LAYOUT_SIZES,
  type LayoutPreset,
} from '@zorvanta/shared-types';
import { getUserProvidedTestEmail } from '../../accounts/testingEmailPolicy.ts';
import { messageOf } from '../../errors/errorText.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { isAppDiscovered } from '../../memory/appMap.ts';
import { broadenScopeForCapability, extractHttpUrls } from '../../scope/navigationScope.ts';
import { decideSpawnScopeGrounding } from '../../scope/scopeGrounding.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';
import {
  normalizeAreaIntent,
  readScope,
  reResolveAreaIntentFromFacts,
  resolveNavigableStartUrl,
  withoutMissingCapabilities,
} from '../scoping/areaIntent.ts';
import { foreignAddresses, isLeftPlace, withoutAddresses } from '../scoping/ownSite.ts';
import { settlePlace, whyForeign } from '../scoping/settlePlace.ts';
import type { CoordinatorTurn } from '../turn.ts';
import type { ExplorerOrder, SpawnArgs, SpawnRequest } from './order.ts';
import { decidePreScopeDiscoveryForce, spawnKey } from './spawnRules.ts';

/**
 * Gives either an order to send or a refusal whose text tells the model what to do instead. Only a
 * call of the model can be refused; for other callers foreign addresses are taken out of the area
 * and the order goes on. The order itself starts nothing, but a model call that passes leaves its
 * key in the turn.
 */
export async function decideOrder(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  request: SpawnRequest,
): Promise<ExplorerOrder | { refusal: string }> {
  const { session, args, isModelCall = false, resumes, iteration } = request;
  // Prompt, label and context are cleaned before anything else uses them, and `task` below puts
  // the cleaned prompt and label over the raw ones. A blank label becomes the first 60 characters
  // of the cleaned prompt.
  const prompt = withoutTypedSecrets(runtime, args.prompt);
  const label = withoutTypedSecrets(runtime, args.label).trim() || prompt.slice(0, 60);
  const context = args.context && withoutTypedSecrets(runtime, args.context);

  // Read once for two uses: whether to force a discovery here, and whether to refuse a needless
  // one in refuseCall.
  const appMap = isModelCall ? await readAppMap(runtime, session) : null;
  const isForced =
    isModelCall &&
    decidePreScopeDiscoveryForce({
      requestScope: turn.scope,
      isDiscovery: args.is_discovery === true,
      scopeCheckpointPresented: runtime.chat.scopeCheckpointPresented || hasLookedAround(turn),
      initialUrl: session.config.initialUrl,
      appMapIsPopulated: isAppDiscovered(appMap, session.config.initialUrl),
    });
  // While one discovery is under way, a call that would be turned into another one is refused.
  if (isForced && isLookingAround(turn)) return { refusal: WAIT_FOR_MAP };
  if (isForced) runtime.log('info', 'CoordinatorRuntime', 'spawn_agent: turned into a discovery', { label });

  // Forcing only switches the flag on; label and prompt stay as the model gave them.
  const task = { ...args, label, prompt, is_discovery: isForced || args.is_discovery };
  const wanted = resumes?.intent?.area ?? resolveIntent(runtime, session, task);
  // An agent goes to the addresses that it reads.
  const read = extractHttpUrls(prompt).filter(url => isLeftPlace(runtime, session, url));
  // A resumed agent keeps the area it already had, so its addresses are not checked again.
  const foreign = resumes
    ? []
    : await foreignAddresses(runtime, session, [...(wanted.scope ?? []), wanted.startUrl ?? '', ...read]);
  // Only the first foreign address is named. If it was read from the prompt, the hint is added,
  // because changing the scope alone would not help.
  if (isModelCall && foreign[0]) {
    const reason = whyForeign(runtime, session, foreign[0]);
    return { refusal: notStarted(read.includes(foreign[0]) ? `${reason} ${NAMED_IN_PROMPT}` : reason) };
  }
  const unsettled = isModelCall && (await settlePlace(runtime, session, args.scope));
  if (unsettled) return { refusal: notStarted(unsettled) };
  // The layout of the turn wins over the one in the arguments.
  const seen = withLayout(withoutAddresses(wanted, foreign), session, turn.layout ?? args.layout);
  // The browser may still be signed in.
  const area = turn.isAsGuest ? { ...seen, startState: 'logged_out' as const } : seen;
  // Room for the mail is made first, because withRoomForMail decides by the required capabilities
  // that the area still lists at that point.
  const { intent, instruction } = withoutMissingCapabilities(withRoomForMail(area), session.config);
  // Who only looks around meets no such step.
  const wall = intent.isDiscovery ? undefined : instruction;
  // Judged on the finished intent, the same one that the key below is built from. Otherwise a
  // repeated call would not be recognised.
  const refusal = isModelCall && refuseCall(runtime, turn, session, { prompt, intent, appMap });
  if (refusal) return { refusal };

  const key = isModelCall ? spawnKey(prompt, intent) : undefined;
  // Stored only after all refusals are past. A call refused for its scope leaves no key, so the
  // same call sent again unchanged is not taken for a duplicate.
  if (key) turn.spawnKeys.add(key);
  const { max_iterations, allowAuthStateMutation } = args;
  // An order that may not run aside is still sent, only not in the background.
  const background = args.background === true && canRunAside(session, intent);
  const order = { session, label, prompt, intent, background, iteration, wall, resumes, key };
  return { ...order, context, max_iterations, allowAuthStateMutation };
}

export const notStarted = (reason: string): string => `Spawn not started: ${reason}`;

const NAMED_IN_PROMPT =
  'Where it only stands in `prompt`, perhaps as a place to keep away from, send the agent without it: each agent hears from the user what is forbidden.';

const WAIT_FOR_MAP =
  'Spawn not started: nobody knows this app yet, and an agent is looking around in it. When its map is here, present a scope with all that the user wants tested.';

/** After a discovery areas are tested, also when the model skips the scope. */
const hasLookedAround = ({ childStates }: CoordinatorTurn): boolean =>
  [...childStates.values()].some(({ status, intent }) => status === 'completed' && intent?.area.isDiscovery);

/**
 * Goes by the missing end time, while hasLookedAround asks for the status completed. A discovery
 * that ended in failure therefore counts for neither, and the next call may be forced into a
 * discovery again.
 */
const isLookingAround = ({ childStates }: CoordinatorTurn): boolean =>
  [...childStates.values()].some(({ endTime, intent }) => !endTime && intent?.area.isDiscovery);

/** Without one nobody knows the app yet, and so it is when the store fails: then nothing is refused for it. */
async function readAppMap(runtime: LeadAgent, { projectId }: ChatSession): Promise<AppMap | null> {
  // The await has to stand inside the try, or a failing store would reject past the catch. No
  // project, no repository and no stored map all give null.
  try {
    return (projectId && (await runtime.baseDeps.appMapRepo?.get(projectId))) || null;
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'spawn_agent: the app map could not be read', details);
    return null;
  }
}

// ---- How the area is to be approached

/** Whoever goes on with another one's work sees the app as that one did. */
function withLayout(
  intent: AreaIntent,
  { config }: ChatSession,
  layout: LayoutPreset | undefined,
): AreaIntent {
  // Only widths are compared. A layout that the intent already carries stays, and a mobile session
  // gets none from here.
  const isOther = layout !== undefined && LAYOUT_SIZES[layout].width !== config.screenWidth;
  return isOther && !intent.layout && config.platform !== 'mobile' ? { ...intent, layout } : intent;
}

/**
 * Builds the area in three steps: from the arguments, then with the user's identity, then with
 * facts learned earlier in the chat. The identity comes before the facts, so that these are
 * weighed against an intent that already has it.
 */
function resolveIntent(runtime: LeadAgent, { config }: ChatSession, args: SpawnArgs): AreaIntent {
  const scope = readScope(args.scope);
  const base = normalizeAreaIntent({
    spawnArgs: {
      ...args,
      isDiscovery: args.is_discovery === true,
      scope,
      startUrl: resolveNavigableStartUrl(scope ?? [], config.initialUrl),
    },
  });
  // A fact counts only if it shares an entry with the requested scope, letter for letter. Without
  // a scope no fact applies.
  return reResolveAreaIntentFromFacts({
    base: withUserIdentity(base, config.userProvidedTestEmail),
    revealedFacts: runtime.chat.revealedFacts.filter(fact =>
      fact.scope.some(entry => scope?.includes(entry)),
    ),
  });
}

function withUserIdentity(intent: AreaIntent, userEmail: string | undefined): AreaIntent {
  // A posture that the arguments already settled is kept, even when the user gave an address.
  if (intent.identityPosture || !userEmail) return intent;
  // The provenance changes together with the posture, so that the record names where the value
  // came from.
  const provenance = { ...intent.provenance, identityPosture: 'runtime_state' as const };
  return { ...intent, identityPosture: 'user_provided_identity', provenance };
}

/** The link in a confirmation mail leads to a page that no scope names. */
function withRoomForMail(intent: AreaIntent): AreaIntent {
  // Widening starts from the first scope entry, or from the start address when there is none. If
  // nothing comes of it the intent stays as it was; an existing start address is never replaced.
  const { requiredCapabilities, startUrl, scope = [] } = intent;
  if (!requiredCapabilities.includes('email_verification')) return intent;
  const broadened = broadenScopeForCapability('email_verification', scope[0] ?? startUrl, scope);
  if (broadened.length === 0) return intent;
  return { ...intent, scope: broadened, startUrl: startUrl ?? broadened[0] };
}

/**
 * An area whose kind of sign-in surface is unknown counts as needing none.
 */
export const requiresSignIn = ({ authSurfaceKind, isDiscovery }: AreaIntent): boolean =>
  !isDiscovery && ['authenticated_area', 'login', 'signup'].includes(authSurfaceKind ?? '');

/** There is one phone. And where the user's own account signs in, the next children find it signed in. */
const canRunAside = ({ config }: ChatSession, intent: AreaIntent): boolean =>
  config.platform !== 'mobile' && !(getUserProvidedTestEmail(config) && requiresSignIn(intent));

// ---- Calls of the model that would bring nothing

function refuseCall(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  { config }: ChatSession,
  { prompt, intent, appMap }: { prompt: string; intent: AreaIntent; appMap: AppMap | null },
): string | undefined {
  // The user may insist.
  if (
    intent.isDiscovery &&
    isAppDiscovered(appMap, config.initialUrl) &&
    !turn.goal.includes('!DISCOVERY!')
  ) {
    // A goal containing `!DISCOVERY!` does not get here, even with a filled map.
    return `Discovery not needed — AppMap already has ${appMap?.surfaces.length} surfaces. Use the existing map to plan testing. If you need to explore a specific new area, spawn a regular Explorer (without is_discovery) for that area.`;
  }
  // The model reads them in its instructions.
  const mapped = appMap?.surfaces.flatMap(({ url }) => url ?? []) ?? [];
  // The scope is judged before the repetition, so a call that fails both hears about its scope.
  const refusal = refuseMadeUpScope(runtime, turn, intent, { initialUrl: config.initialUrl, mapped });
  if (refusal || !turn.spawnKeys.has(spawnKey(prompt, intent))) return refusal;
  return 'I already spawned an Explorer with this exact prompt and operational settings earlier in this session. Re-running it would duplicate work and waste tokens. If discovery is complete, present the scope checkpoint (present_checkpoint type=scope) using what was found. If you need a focused re-test of a specific area, change the prompt or operational intent to target that area concretely.';
}

/**
 * Keeps the refusal short when many pages were seen.
 */
const MOST_LISTED_PAGES = 40;

/**
 * Besides deciding, it remembers what it refused: the signature goes into the turn's set, which
 * the next decision gets to see.
 */
function refuseMadeUpScope(
  runtime: LeadAgent,
  { spawnScopeBouncedSignatures, messages, goal }: CoordinatorTurn,
  { scope = [] }: AreaIntent,
  { initialUrl, mapped }: { initialUrl: string | undefined; mapped: readonly string[] },
): string | undefined {
  if (killSwitchDisabled('SCOPE_SPAWN_GROUNDING')) return undefined;
  const { observedUrls } = runtime.chat;
  // The goal and the user's own messages as one text. An entry found anywhere in it needs no
  // further proof, also as part of a longer path: `/cart` passes when the user wrote
  // `/cart/items`. Case matters. What the agents or the model wrote does not count.
  const fromUser = [goal, ...messages.flatMap(({ role, text }) => (role === 'user' && text) || [])].join(
    '\n',
  );
  // Besides the pages seen in this chat, the initial address and the mapped pages count as known,
  // since the model may take its scope from the map.
  const decision = decideSpawnScopeGrounding({
    scope: scope.filter(entry => !fromUser.includes(entry)),
    observedUrls,
    seedUrls: [...(initialUrl ? [initialUrl] : []), ...mapped],
    bouncedSignatures: spawnScopeBouncedSignatures,
    baseUrl: initialUrl,
  });
  if (decision.kind === 'ok') return undefined;
  const { kind, ungrounded, signature } = decision;
  // Logged before the two kinds part, so a call that is let through despite unknown entries leaves
  // a trace too.
  runtime.log('warn', 'CoordinatorRuntime', `spawn_scope_ungrounded_${kind}`, { ungrounded });
  if (kind === 'fail_open') return undefined;
  // Only a refusal is remembered, not a call let through.
  spawnScopeBouncedSignatures.add(signature);
  return [
    `Spawn not started: these scope entries were never observed during this session — ${ungrounded.join(', ')}. Scope URLs must come from pages actually visited (or a URL the user explicitly supplied), never from area labels converted to paths. Observed URLs:`,
    ...[...observedUrls].slice(0, MOST_LISTED_PAGES),
    'Re-issue spawn_agent with scope entries taken from this list (a prefix of an observed URL is fine). If the user explicitly asked for one of the flagged paths, re-issue the same call unchanged and it will proceed.',
  ].join('\n');
}
