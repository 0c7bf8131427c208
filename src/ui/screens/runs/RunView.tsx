/*
 * Lays out one run on two sides, its result and its transcript. The steps to show are worked out
 * once from the plan's present steps and the results of the run, and that list feeds the verdict,
 * the step list and the transcript alike. The messages serve both sides too, as they also tell
 * which recording can be watched and which account was used. Asking the agent something or running
 * the plan again leaves this view for the page of the plan.
 */
import {
  canRunPlans,
  getWebClient,
  llmKeyMissingAtom,
  runPhaseAtom,
  sendPlanMessage,
  startPlanRun,
} from '@zorvanta/platform';
import type { ChatMessage, PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Play } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Link, useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { TIME } from '../../kit/times.ts';
import { SetupAccess } from '../../parts/account/SetupAccess.tsx';
import { useAuth } from '../../parts/account/useAuth.ts';
import { useAgentVideos } from '../../parts/media/useAgentVideos.tsx';
import { RefusedChanges } from '../../parts/page/RefusedChanges.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { FailedStepButton } from '../../parts/plan/FailedStepButton.tsx';
import { resolveDisplayedSteps } from '../../parts/plan/stepResults.ts';
import { tellUnsavedSteps } from '../../parts/plan/unsavedSteps.ts';
import { DismissedCauses } from '../../parts/run/DismissedCauses.tsx';
import colors from '../../parts/run/markColors.module.css';
import { RunFacts } from '../../parts/run/RunFacts.tsx';
import { RunMark } from '../../parts/run/RunMark.tsx';
import { useRunOutcome } from '../../parts/run/RunStatusBanner.tsx';
import { RunSteps } from '../../parts/run/RunSteps.tsx';
import { RunTranscript } from '../../parts/run/RunTranscript.tsx';
import { ranByTeammateBadge, runCredentialRoleLabel, runOriginBadge } from '../../parts/run/runBadges.ts';
import type { RunPage } from '../../parts/run/runContext.ts';
import { formatDuration } from '../../parts/run/runTimes.ts';
import { runVideosOf, useRemoteRecording } from '../../parts/run/runVideos.ts';
import { TwoSides } from '../../parts/run/TwoSides.tsx';
import { routePaths } from '../../routePaths.ts';
import styles from './runs.module.css';

interface RunViewProps {
  run: TestPlanV2Run;
  /** What was said and done in it. */
  messages: readonly ChatMessage[];
  isLost?: boolean;
  title: string;
  /** Absent when it was deleted, or is not known yet. */
  plan?: TestPlanRecord;
}

/** What came of a run, why, and all that its agent did. */
export function RunView({ run, messages, isLost, title, plan }: RunViewProps) {
  const { projectId, testPlanId, stepResults } = run;
  // The run's own id stands in where it has no session, so that videos and transcript always have
  // an id to work with.
  const sessionId = run.sessionId || run.id;
  const goBack = useGoBack(routePaths.testPlanHistory(projectId, testPlanId));
  const [tab, setTab] = useState<'steps' | 'transcript'>('steps');
  // Without a plan, only the results of the run are left to work the steps out from. The memo
  // keeps the list the same object between renders, which the page context below depends on.
  const shown = useMemo(() => resolveDisplayedSteps(plan?.steps, stepResults), [plan, stepResults]);
  const recorded = useMemo(() => runVideosOf(title), [title]);
  const { openedVideo, videos, openVideo } = useAgentVideos(projectId, sessionId, messages, recorded);
  // The first message with a recorded video is the one to watch. If there is none, the button
  // falls back to the remote recording, and it is missing when that gives nothing either.
  const videoId = messages.find(({ id }) => videos[id] === 'recorded')?.id;
  const openElsewhere = useRemoteRecording(run, sessionId, messages.find(recorded.idOf)?.id);
  // There is just one run on this page, so the results are the same whichever message asks for
  // them. The memo spares the transcript a new context object at each render.
  const page = useMemo<RunPage>(
    () => ({ steps: shown.steps, stepResultsOf: () => stepResults }),
    [shown, stepResults],
  );

  const navigate = useNavigate();
  // The message is not awaited, so the plan's page opens at once while it is still being sent.
  const ask = (text: string) => {
    void sendPlanMessage(testPlanId, text);
    navigate(routePaths.testPlan(projectId, testPlanId));
  };

  // The dismissed causes are compared with the plan's own steps, so they are left out when the
  // plan is not known. Of the two notes above the steps, the one about a run that stopped early
  // goes first, and the other is not shown beside it.
  const steps = (
    <>
      <RefusedChanges recordId={run.id} />
      <Verdict
        run={run}
        isLost={isLost}
        plan={plan}
        steps={shown.steps}
        isCounted={messages.some(({ actionName }) => actionName === 'run_complete')}
      />
      {plan && <DismissedCauses run={run} planSteps={plan.steps} onAsk={ask} />}
      <Facts run={run} messages={messages} onWatch={videoId ? () => openVideo(videoId) : openElsewhere} />
      <section aria-labelledby="run-steps">
        <h2 id="run-steps" className={styles.heading}>
          Steps <span className={styles.quiet}>{shown.steps.length}</span>
        </h2>
        {shown.synthesized ? (
          <p className={styles.note} data-testid="run-steps-synthesized">
            The run stopped early — the marks show how far it got, no step was graded
          </p>
        ) : (
          shown.asExecuted && (
            <p className={styles.note} data-testid="run-steps-as-executed">
              As executed in this run{tellTokens(shown.steps)}
            </p>
          )
        )}
        <RunSteps steps={shown.steps} projectId={projectId} stepResults={stepResults} messages={messages} />
      </section>
    </>
  );
  const transcript = (
    <section aria-label="Transcript" className={styles.transcript}>
      <RunTranscript
        projectId={projectId}
        sessionId={sessionId}
        messages={messages}
        page={page}
        videos={videos}
        openVideo={openVideo}
        emptyState={<p className={styles.empty}>No messages for this run.</p>}
      />
    </section>
  );
  // The opened video belongs to neither side, because it can be opened from the facts as well as
  // from the transcript.
  return (
    <TwoSides
      data-testid="run-detail"
      ariaLabel="Run"
      header={<PageHeader className={styles.header} title={title} divider={false} onBack={goBack} />}
      sides={[
        { value: 'steps', label: 'Result', content: steps },
        { value: 'transcript', label: 'Transcript', content: transcript },
      ]}
      shown={tab}
      onShow={setTab}
    >
      {openedVideo}
    </TwoSides>
  );
}

/** Steps keep the names of values that each run makes anew. */
function tellTokens(steps: readonly PlanStep[]): string {
  // Searching the serialised steps reaches every text in them at once, and the set names a
  // repeated token only once. Steps with {{timestamp}} twice and {{unique}} once give ", which had
  // a value of its own for {{timestamp}} and {{unique}}". The closing braces are part of the
  // pattern, so {{unique-email}} is not cut short at "unique". No match gives null, which makes an
  // empty set and so no text.
  const tokens = new Set(JSON.stringify(steps).match(/\{\{(?:timestamp|unique|unique-email)\}\}/g));
  return tokens.size > 0 ? `, which had a value of its own for ${[...tokens].join(' and ')}` : '';
}

interface VerdictProps extends Pick<RunViewProps, 'run' | 'isLost' | 'plan'> {
  /** As they stand below it. */
  steps: readonly PlanStep[];
  /** The transcript beside it tells how many steps have passed. */
  isCounted: boolean;
}

/**
 * Tells the outcome in words and offers what can be done about it. The wording comes from the
 * outcome hook, while the way to another run depends on the plan, its phase and the key.
 */
function Verdict({ run, isLost, plan, steps, isCounted }: VerdictProps) {
  const navigate = useNavigate();
  const { mark, title, text, isCount, summary, agentSummary } = useRunOutcome(run, isLost);
  const needsKey = useAtomValue(llmKeyMissingAtom);
  // A plan that has no entry among the phases has not been started here and counts as idle.
  const phase = useAtomValue(runPhaseAtom)[run.testPlanId] ?? 'idle';
  // Another run would end the one that goes on, or take the plan out of its batch.
  const isFree = phase === 'idle' || phase === 'completed';
  // A passed run is left out as well, so another run is offered only after one that did not pass.
  // A failed mark with the phase "completed" shows the button, and the same mark with "starting"
  // hides it.
  const isOver = mark !== 'running' && mark !== 'passed';
  // The new run takes the stored steps, so the user is told first about changes that are not
  // saved. The start is not awaited, and the plan's page opens to show the run as it goes on.
  const retry = (ofPlan: TestPlanRecord) => {
    tellUnsavedSteps([ofPlan]);
    void startPlanRun(run.testPlanId);
    navigate(routePaths.testPlan(run.projectId, run.testPlanId));
  };
  // The outcome text is dropped only when it is a mere count and the transcript already gives that
  // count; any other text stays. When everything but the key is there for another run, the button
  // gives way to the setup of access, since a run without a key could not work.
  return (
    <div className={styles.verdict} data-testid="run-verdict">
      <h2 className={classNames(styles.outcome, colors.marked)} data-mark={mark}>
        <span aria-hidden>
          <RunMark mark={mark} size={28} />
        </span>
        {title}
      </h2>
      {summary && <p className={styles.reason}>{summary}</p>}
      {text && !(isCount && isCounted) && <p className={styles.reason}>{text}</p>}
      {agentSummary && <p className={styles.note}>The agent’s own words: {agentSummary}</p>}
      <div className={styles.actions}>
        <FailedStepButton steps={steps} stepResults={run.stepResults} />
        {isOver &&
          plan &&
          isFree &&
          canRunPlans() &&
          (needsKey ? (
            <SetupAccess projectId={run.projectId} />
          ) : (
            <Button size="sm" icon={<Play size={14} />} onClick={() => retry(plan)}>
              Re-run test plan
            </Button>
          ))}
      </div>
    </div>
  );
}

interface FactsProps {
  run: TestPlanV2Run;
  messages: readonly ChatMessage[];
  /** Absent when it was not recorded. */
  onWatch?: () => void;
}

/**
 * Each fact appears only when the record or the messages have it. A run without an end shows when
 * it began but no duration.
 */
function Facts({ run, messages, onWatch }: FactsProps) {
  const { id, projectId, createdAt, endedAt, batchRunId } = run;
  const { user } = useAuth();
  const origin = runOriginBadge(run.origin);
  // The user's id is compared with whoever ran it, and it is undefined as long as no user is
  // known.
  const teammate = ranByTeammateBadge(run.ranBy, user?.id);
  const account = runCredentialRoleLabel(messages, id);
  return (
    <RunFacts className={styles.facts}>
      <span>{TIME.format(createdAt)}</span>
      {endedAt && <span>took {formatDuration(endedAt - createdAt)}</span>}
      {account && <span data-testid="run-credential-role">{account}</span>}
      {origin && (
        <span title={origin.title} data-testid="run-origin">
          {origin.label}
        </span>
      )}
      {teammate && (
        <span title={teammate.title} data-testid="run-ran-by">
          {teammate.label}
        </span>
      )}
      {batchRunId && getWebClient() && (
        <Link
          to={routePaths.batchRun(projectId, batchRunId)}
          title="Open the batch this run belongs to"
          data-testid="run-batch-link"
        >
          Part of batch
        </Link>
      )}
      {onWatch && (
        <button type="button" onClick={onWatch}>
          Watch the recording
        </button>
      )}
    </RunFacts>
  );
}
