// When the managed engine cannot test a target, the user is offered the same test from their own machine.
import type { EngineReachability } from './browserErrors.ts';
import { classifyHost } from './preflightErrors.ts';

/** Who can reach the tested site. */
export type AssistantV2TargetHostKind = 'loopback' | 'private' | 'tunnel' | 'public' | 'unknown';

export type AssistantV2FallbackReason = 'provider_region_unsupported' | 'target_unreachable_from_engine';

export interface AssistantV2FallbackInput {
  targetUrl: string;
  targetHostKind: AssistantV2TargetHostKind;
  engineReachability: EngineReachability;
  /** The model provider refused the engine's location. */
  providerRegionUnsupported: boolean;
}

export interface AssistantV2FallbackDecision {
  reason: AssistantV2FallbackReason;
  targetHostKind: AssistantV2TargetHostKind;
}

/** Travels to the chat screen inside a message. */
export interface AssistantV2FallbackOffer extends AssistantV2FallbackDecision {
  targetUrl: string;
  testPlanId: string | null;
  engineUrl: string;
  cliCommand: string;
  reasonHumanReadable: string;
}

interface FallbackCommand {
  engineUrl: string;
  targetUrl: string;
  testPlanId?: string | null;
}

export const ASSISTANT_V2_FALLBACK_OFFERED_EVENT = 'assistant_v2_unreachable_target_fallback_offered';

const PRIVATE_HOSTS = ['rfc1918', 'mdns_local', 'ipv6_ula', 'link_local', 'ipv6_link_local'];
/** Under these, tunnelling services make a server on the user's machine public for a while. */
const TUNNEL_HOST =
  /(?:^|\.)(?:ngrok\.io|ngrok\.app|ngrok-free\.app|trycloudflare\.com|loca\.lt|serveo\.net|tunnelmole\.net)$/;

export function urlToTargetHostKind(url: string): AssistantV2TargetHostKind {
  const host = URL.parse(url)?.hostname.toLowerCase();
  if (!host) return 'unknown';
  const hostClass = classifyHost(host) ?? 'public';
  if (hostClass === 'loopback' || hostClass === 'localhost') return 'loopback';
  if (PRIVATE_HOSTS.includes(hostClass)) return 'private';
  return TUNNEL_HOST.test(host) ? 'tunnel' : 'public';
}

export function classifyAssistantV2Fallback({
  targetHostKind,
  engineReachability,
  providerRegionUnsupported,
}: AssistantV2FallbackInput): AssistantV2FallbackDecision | null {
  if (targetHostKind === 'loopback') return null;
  if (providerRegionUnsupported) return { reason: 'provider_region_unsupported', targetHostKind };
  const isUnreachable =
    engineReachability === 'unreachable_connect' ||
    engineReachability === 'unreachable_tls' ||
    // A public name that does not resolve is a typing mistake, and the user is asked for the right one.
    (engineReachability === 'unreachable_dns' && targetHostKind !== 'public');
  return isUnreachable ? { reason: 'target_unreachable_from_engine', targetHostKind } : null;
}

export function buildAssistantV2FallbackOffer({
  decision,
  targetUrl,
  engineUrl,
  testPlanId,
}: FallbackCommand & { decision: AssistantV2FallbackDecision }): AssistantV2FallbackOffer {
  return {
    reason: decision.reason,
    targetHostKind: decision.targetHostKind,
    targetUrl,
    testPlanId: testPlanId ?? null,
    engineUrl,
    cliCommand: buildCloudCliFallbackCommand({ engineUrl, targetUrl, testPlanId }),
    reasonHumanReadable: fallbackReasonHumanReadable(decision.reason),
  };
}

export function buildCloudCliFallbackCommand({ engineUrl, targetUrl, testPlanId }: FallbackCommand): string {
  const words = ['zorvanta run'];
  if (engineUrl.trim()) words.push('--engine', shellWord(engineUrl.trim()));
  if (testPlanId) words.push('--plan-id', shellWord(testPlanId));
  words.push('--url', shellWord(targetUrl));
  return words.join(' ');
}

/** The user pastes the command into a shell, and an address can hold what a shell would run. */
function shellWord(value: string): string {
  if (/^[\w.:/=+-]+$/.test(value)) return value;
  return `"${value.replace(/["$`\\!\p{Cc}]/gu, percentEncoded)}"`;
}

function percentEncoded(character: string): string {
  return character === '!' ? '%21' : encodeURIComponent(character);
}

const REASON_TEXTS: Readonly<Record<AssistantV2FallbackReason, string>> = {
  provider_region_unsupported:
    "Our managed engine couldn't process this run in the current region. Try running the same test from your own machine using the cloud-enabled CLI.",
  target_unreachable_from_engine:
    "Our managed engine couldn't reach your target URL from its cloud region. This can happen with local tunnels, private hosts, or sites that block or do not route traffic from our cloud egress. Try running the same test from your own machine using the desktop app or cloud-enabled CLI.",
};

export function fallbackReasonHumanReadable(reason: AssistantV2FallbackReason): string {
  return REASON_TEXTS[reason];
}

export function buildAssistantV2FallbackOfferedTelemetry(offer: AssistantV2FallbackOffer) {
  return {
    reason_class: offer.reason,
    target_host_kind: offer.targetHostKind,
    suggested_cli_command_emitted: offer.cliCommand !== '',
  };
}
