// Sites that everybody uses and hardly anybody wants tested: a run there finds nothing useful and costs the user money.
import { type ChatSession, isGenericTargetHost } from '@zorvanta/shared-types';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';

/** The host, unless the user insists on it. */
export function refusedGenericTarget(
  { chat }: Pick<LeadAgent, 'chat'>,
  { config }: ChatSession,
): string | undefined {
  const { matched, host } = isGenericTargetHost(config.initialUrl);
  // Both are needed, as the host goes into the event and the message. Undefined means that the run
  // may go ahead.
  return matched && host && !chat.genericTargetOverridden ? host : undefined;
}

/**
 * Only tells: it emits the event, then writes the message. Holding back the run is up to the
 * caller, who gets `host` from `refusedGenericTarget`.
 */
export async function tellGenericTargetSkipped(
  runtime: LeadAgent,
  session: ChatSession,
  host: string,
): Promise<void> {
  runtime.baseDeps.sink.emit({
    kind: 'agent_lifecycle',
    ts: Date.now(),
    sessionId: runtime.sessionId,
    event: 'generic_target_skipped',
    iteration: 0,
    details: `host=${host}`,
  });
  await emitCoordinatorMessage(runtime, session, skipMessage(host), {
    actionName: 'generic_target_skipped',
    actionArgs: { host },
  });
}

/**
 * The words `reply "` matter beyond this text: `hasOtherQuestion` in goAhead.ts takes them as a
 * sign that an answer is wanted, so that a later "yes" need not be for a waiting scope.
 */
const skipMessage = (host: string): string =>
  [
    `${host} is a well-known consumer site, not your application — running QA against it won't surface useful regressions and would spend tokens from your plan, so I'm not starting a run.`,
    "Zorvanta explores *your* web or mobile app, finds bugs, and verifies test plans. Point me at your own app's URL (for example `https://your-app.example.com`) and I'll map it and start testing.",
    `If you really want to run against ${host}, reply "run anyway".`,
  ].join('\n\n');
