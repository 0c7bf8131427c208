// When a child's failure means that no other child could do better, and what the user is asked then.
import type { ChatSession, SessionPauseState } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import {
  browserErrorToEngineReachability,
  type ClassifiedBrowserError,
  REFUSED_PORT_CODE,
  SIGN_IN_CODE,
} from '../../errors/browserErrors.ts';
import { type DeviceInitError, deviceInitErrorUserMessage } from '../../errors/deviceErrors.ts';
import { messageOf } from '../../errors/errorText.ts';
import {
  ASSISTANT_V2_FALLBACK_OFFERED_EVENT,
  type AssistantV2FallbackOffer,
  buildAssistantV2FallbackOffer,
  buildAssistantV2FallbackOfferedTelemetry,
  classifyAssistantV2Fallback,
  urlToTargetHostKind,
} from '../../errors/fallbackOffer.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { isAtProjectsPlace } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { lostApp } from './child/lostApp.ts';

/** The turn cannot go on without the user. */
export interface Halt {
  /** For the model, behind "Stopped: ". */
  reason: string;
  /** Tells the user, and asks what only the user can say. */
  ask(): Promise<void>;
}

type FailedAgent = Pick<
  ExplorerRuntime,
  | 'conversationTrace'
  | 'turn'
  | 'getLastClassifiedError'
  | 'getLastUnreachableToolError'
  | 'getLastProviderRegionUnsupported'
  | 'getLastDeviceInitError'
>;

/**
 * Decides at once, before anything is waited for: of several children that fail together only the first halts the turn.
 * Call it once for each child.
 */
export function haltAfter(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  agent: FailedAgent,
  result: ExplorerResult | undefined,
): Halt | undefined {
  const error = obstacleOf(agent, result);
  // Counted even when nobody is asked any more.
  const isOutOfReach = shouldHaltForChildError(runtime, error);
  if (turn.isPaused || turn.signal.aborted) return undefined;
  const halt = haltFor(runtime, turn, session, agent, isOutOfReach ? error : undefined);
  if (halt) Object.assign(turn, { isPaused: true, isHalted: true });
  return halt;
}

/** A dead link that a child came across while it tested is something it found out, and no obstacle. */
function obstacleOf(
  agent: FailedAgent,
  result: ExplorerResult | undefined,
): ClassifiedBrowserError | undefined {
  const failure = agent.getLastClassifiedError() ?? lostApp(agent);
  if (failure && failure.errorClass !== 'other') return failure;
  return result?.visitedUrls?.length ? undefined : agent.getLastUnreachableToolError();
}

const MAX_HOST_TIMEOUTS = 3;
const NAVIGATION_TIMEOUT = 'PLAYWRIGHT_NAVIGATION_TIMEOUT';

/** One lost connection says little, the third to the same host in one chat enough. */
function shouldHaltForChildError(
  { chat: { timeoutsByHost } }: LeadAgent,
  error: ClassifiedBrowserError | undefined,
): boolean {
  if (error?.errorClass === 'permanent_network') return true;
  if (error?.errorClass !== 'transient_network' || !error.host) return false;
  const count = (timeoutsByHost.get(error.host) ?? 0) + 1;
  timeoutsByHost.set(error.host, count);
  return error.code === NAVIGATION_TIMEOUT || count >= MAX_HOST_TIMEOUTS;
}

function haltFor(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  agent: FailedAgent,
  error: ClassifiedBrowserError | undefined,
): Halt | undefined {
  const device = agent.getLastDeviceInitError();
  if (device) {
    const reason = `device init failed (${device.category})`;
    return { reason, ask: () => askForDevice(runtime, turn, session, device) };
  }
  const offer = offerOtherMachine(runtime, session, agent.getLastProviderRegionUnsupported(), error);
  if (!offer && !error) return undefined;
  return {
    reason: error
      ? `${error.code ?? 'network error'} on ${error.host ?? 'target'}`
      : 'target unreachable from engine',
    ask: () => (offer ? postOffer(runtime, session, offer) : askForAddress(runtime, turn, session, error!)),
  };
}

/** True when the user was asked. Otherwise the turn goes on: a question that nobody reads gets no answer. */
export async function tryToAsk(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  ask: () => Promise<void>,
): Promise<boolean> {
  try {
    await ask();
    return true;
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'A question to the user could not be posted', details);
    Object.assign(turn, { isPaused: false, isHalted: false });
    return false;
  }
}

// ---- Questions that the next message answers

async function askForDevice(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  error: DeviceInitError,
): Promise<void> {
  const { category, platform, sanitized } = error;
  await keepPause(runtime, turn, session, { reason: 'awaiting_device_setup', raw: sanitized });
  await emitCoordinatorMessage(runtime, session, deviceInitErrorUserMessage(error), {
    actionName: 'pause_for_device_setup',
    actionArgs: { category, platform },
  });
}

async function askForAddress(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  session: ChatSession,
  error: ClassifiedBrowserError,
): Promise<void> {
  const { code, raw } = error;
  const host = error.host ?? URL.parse(session.config.initialUrl ?? '')?.host;
  await keepPause(runtime, turn, session, { reason: 'awaiting_url_correction', host, raw });
  const question = addressQuestion(host || 'the target URL', code, {
    isInCloud: runtime.baseDeps.engineUrl !== undefined,
    isOfProject: isAtProjectsPlace(session.config),
  });
  await emitCoordinatorMessage(runtime, session, question, {
    actionName: 'pause_for_url_correction',
    actionArgs: {
      host,
      code,
      ...(code === NAVIGATION_TIMEOUT && { timeoutClassification: 'cloud_navigation_timeout' }),
    },
  });
}

function addressQuestion(
  host: string,
  code = '',
  { isInCloud, isOfProject }: { isInCloud: boolean; isOfProject: boolean },
): string {
  const ask = `Which URL should I use?${isOfProject ? " Your reply will update this project's default URL." : ''}`;
  const other = `send me another URL${isOfProject ? ", which will then be this project's default URL" : ''}`;
  if (code === NAVIGATION_TIMEOUT) {
    const place = isInCloud ? ' in our cloud browser' : '';
    return `I couldn't finish loading ${host}${place}. The site may be very slow or blocking automation. ${ask}`;
  }
  if (/^ERR_NAME_|^ERR_ICANN/.test(code)) return `I couldn't reach ${host} — DNS didn't resolve. ${ask}`;
  if (code.startsWith('ERR_CERT_')) {
    return `I couldn't open ${host} — the browser refused its certificate (${code}), and so do the browsers of other people. Reply "continue" to test it all the same, or ${other}.`;
  }
  if (code === SIGN_IN_CODE) {
    return `${host} asks for a user name and a password before it shows any page. Send me both, or its address with both in it, as in https://name:password@example.com.`;
  }
  if (code === REFUSED_PORT_CODE) {
    return `I couldn't open ${host} — no browser opens anything at this port. Start the app on another one. ${ask}`;
  }
  return `I couldn't connect to ${host}. Is the app running? Start it and tell me to continue, or ${other}.`;
}

type Pause = SessionPauseState extends infer Each
  ? Each extends SessionPauseState
    ? Omit<Each, 'originalUserText' | 'pausedAt'>
    : never
  : never;

/** With what the user wanted, so that the reply need not say it again. */
async function keepPause(
  runtime: LeadAgent,
  { goal }: CoordinatorTurn,
  session: ChatSession,
  pause: Pause,
): Promise<void> {
  const originalUserText = withoutTypedSecrets(runtime, goal) || undefined;
  const pauseState: SessionPauseState = { ...pause, originalUserText, pausedAt: Date.now() };
  // On the record too: the turn goes on with it.
  session.pauseState = pauseState;
  try {
    await runtime.baseDeps.chatRepo.updateSessionFields(session.id, { pauseState });
  } catch (error) {
    const details = { reason: pause.reason, error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist pause state', details);
  }
}

// ---- The same test from another machine

function offerOtherMachine(
  { baseDeps: { engineUrl } }: LeadAgent,
  { kind, config: { initialUrl: targetUrl, testPlanId } }: ChatSession,
  providerRegionUnsupported: boolean,
  error: ClassifiedBrowserError | undefined,
): AssistantV2FallbackOffer | undefined {
  if (!engineUrl || kind !== 'assistant_v2' || !targetUrl) return undefined;
  const decision = classifyAssistantV2Fallback({
    targetUrl,
    targetHostKind: urlToTargetHostKind(targetUrl),
    engineReachability: error ? browserErrorToEngineReachability(error) : 'unknown',
    providerRegionUnsupported,
  });
  return decision ? buildAssistantV2FallbackOffer({ decision, targetUrl, engineUrl, testPlanId }) : undefined;
}

async function postOffer(
  runtime: LeadAgent,
  session: ChatSession,
  offer: AssistantV2FallbackOffer,
): Promise<void> {
  await emitCoordinatorMessage(runtime, session, offer.reasonHumanReadable, {
    actionName: 'assistant_v2_fallback_offered',
    actionArgs: { offer },
  });
  runtime.baseDeps.sink.emit({
    kind: 'user_action',
    ts: Date.now(),
    sessionId: runtime.sessionId,
    action: ASSISTANT_V2_FALLBACK_OFFERED_EVENT,
    metadata: buildAssistantV2FallbackOfferedTelemetry(offer),
  });
}
