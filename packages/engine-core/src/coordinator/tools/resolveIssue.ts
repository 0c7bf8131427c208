import type { IssueRecord } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { answer, textArgument } from '../../runtime/toolAnswer.ts';
import { normalizeObservedUrl } from '../../scope/scopeGrounding.ts';
import type { LeadAgent } from '../lead.ts';
import { hasAnyTokenMatch } from '../project/areaNames.ts';
import { hasTested, verdictOf } from '../sending/child/testedAreas.ts';

export async function handleResolveIssue(
  runtime: LeadAgent,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const { issuesRepo } = runtime.baseDeps;
  const [id, reason] = [textArgument(args.issue_id), textArgument(args.reason)];
  const known = (await issuesRepo.list(session.projectId)).find(each => each.id === id);
  const isRetested = known !== undefined && (await wasRetested(runtime, known));
  const now = Date.now();
  const issue =
    known &&
    (await issuesRepo.change(id, stored =>
      // Agents never report a dismissed one again. What was mended may break once more, whoever had confirmed it.
      stored.status === 'dismissed' || isRetested
        ? {
            ...stored,
            status: stored.status === 'dismissed' ? 'dismissed' : 'resolved',
            resolvedAt: now,
            updatedAt: now,
          }
        : stored,
    ));
  if (!issue)
    return answer({
      status: 'error',
      error: `Issue "${id}" not found. Take its id from CONFIRMED ISSUES or from the result of the agent that reported it.`,
    });
  const { status, title } = issue;
  if (status !== 'dismissed' && !isRetested)
    return answer({
      status: 'error',
      error: `"${title}" stays open: since it was found, no agent has tested ${issue.url || 'that place'} without meeting it again. Send one there to repeat its steps.`,
    });
  runtime.log('info', 'QAModel', 'Issue resolved via re-test', { id, before: known.status, status, reason });
  return answer({ status, title });
}

/** A plan that fails again may fail for this very issue. */
const isDoubtful = ({ run }: ChildState): boolean => run !== undefined && verdictOf(run) !== 'pass';

/** Pages call their defects intended. Only an agent that was sent there later can tell that one is gone. */
async function wasRetested(
  { baseDeps, sessionId, turn }: LeadAgent,
  { id, url, title, description = '', createdAt = 0, ...issue }: IssueRecord,
): Promise<boolean> {
  if (createdAt >= turn.startedAt) return false;
  const isSame = (other: { id: string; title: string }) => other.id === id || other.title === title;
  const later = [...turn.childStates.values()].filter(
    child =>
      child.startTime > createdAt && child.endTime !== undefined && hasTested(child) && !isDoubtful(child),
  );
  if (later.length === 0 || turn.childReportedIssues.some(isSame)) return false;
  const page = normalizeObservedUrl(url ?? '');
  // A phone has no addresses, and neither has an issue that only its card told of.
  if (!page) {
    const isAbout = ({ label, result }: ChildState) =>
      hasAnyTokenMatch(`${title} ${description}`, [
        label,
        ...(result?.coverage ?? []).flatMap(({ area, tested }) => [area, ...tested]),
      ]);
    return turn.goal.startsWith(`[retest:${id}]`) || later.some(isAbout);
  }
  const wasThere = (addresses: readonly string[] = []) =>
    addresses.some(address => normalizeObservedUrl(address) === page);
  const isItsPlan = ({ planId }: ChildState) => planId !== undefined && planId === issue.relatedTestPlanId;
  if (later.some(child => isItsPlan(child) || wasThere(child.result?.visitedUrls))) return true;
  const messages = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false });
  const ids = later.map(child => child.id);
  return wasThere(
    messages.flatMap(
      ({ childAgent, url: seen }) => (childAgent && ids.includes(childAgent.id) && seen) || [],
    ),
  );
}
