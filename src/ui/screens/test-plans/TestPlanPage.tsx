/*
 * Finds the plan that the route names and draws its page, with the steps on one side and the chat
 * on the other. The route component decides between the plan, a deleted plan and a failed reading;
 * the inner one joins the plan's run, messages and videos and hands them to both sides. Both sides
 * share the handle of the steps editor, because running the plan and asking about it have to save
 * what is being written first. Facts about the run are also put on the page as data attributes.
 */
import {
  appStore,
  canRunPlans,
  llmAccessAtom,
  llmKeyMissingAtom,
  loadProjectFilesAction,
  planDraftsAtom,
  runPhaseAtom,
  sendPlanMessage,
  showChatAction,
  startPlanRun,
  testPlansAtom,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ClipboardList } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Link, useParams } from 'react-router';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { LiveDevicePreview } from '../../parts/devices/LiveDevicePreview.tsx';
import { useAgentVideos } from '../../parts/media/useAgentVideos.tsx';
import { RefusedChanges } from '../../parts/page/RefusedChanges.tsx';
import { useReading } from '../../parts/page/useReading.ts';
import type { OpenEditor } from '../../parts/plan/StepsEditor.tsx';
import { DismissedCauses } from '../../parts/run/DismissedCauses.tsx';
import { LiveRun } from '../../parts/run/LiveRun.tsx';
import type { RunPage } from '../../parts/run/runContext.ts';
import { messagesOfRun } from '../../parts/run/runMessages.ts';
import { runVideosOf, useRemoteRecording } from '../../parts/run/runVideos.ts';
import { TwoSides } from '../../parts/run/TwoSides.tsx';
import { useProposals } from '../../parts/run/useProposals.tsx';
import { useExportFromConsole } from '../../parts/transcript/chatExport.ts';
import { routePaths } from '../../routePaths.ts';
import { DeletedPlan } from './DeletedPlan.tsx';
import { HealCards } from './HealCards.tsx';
import { KeptRoom } from './KeptRoom.tsx';
import { LastRun, RunAnnouncement } from './LastRun.tsx';
import { PlanChat } from './PlanChat.tsx';
import { PlanHeader } from './PlanHeader.tsx';
import { readPlans } from './readPlans.ts';
import { StepsPanel } from './StepsPanel.tsx';
import styles from './TestPlanPage.module.css';
import { useOwnChat } from './useOwnChat.ts';
import { usePlanMessages } from './usePlanMessages.ts';
import { usePlanRun } from './usePlanRun.ts';

/** The page of the plan that the address names. */
export function TestPlanRoutePage() {
  const { projectId = '', planId = '' } = useParams();
  const plans = useAtomValue(testPlansAtom)[projectId];
  // This hook and the ones below run before the first return, as hooks must. The reading fills the
  // atom; the plan itself is taken from there.
  const { isLoading, failure } = useReading(projectId, readPlans);
  useEffect(() => {
    // A plan can be read without them.
    appStore.set(loadProjectFilesAction, projectId).catch(() => {});
  }, [projectId]);

  const plan = useOwnChat(plans?.find(({ id }) => id === planId));
  // A plan that is already in the store shows even while a reading is under way or after one has
  // failed. The key starts a fresh page for another plan, so that the chosen tab and the like do
  // not carry over.
  if (plan) return <TestPlanPage key={planId} plan={plan} />;
  if (isLoading) return null;
  // The reading has ended without a failure and the plan is not among the results, so it counts as
  // deleted.
  if (!failure) return <DeletedPlan projectId={projectId} planId={planId} />;
  return (
    <EmptyState
      icon={<ClipboardList size={28} />}
      title="The test plan could not be loaded"
      action={<Link to={routePaths.testPlans(projectId)}>Back to Test Plans</Link>}
    >
      {failure}
    </EmptyState>
  );
}

/**
 * One shared array, so that the memos which depend on it keep their results while there are no
 * messages. A new [] at each drawing would undo them.
 */
const NO_MESSAGES: never[] = [];

/** A saved plan: its steps lead, and whoever runs it can be talked to. */
function TestPlanPage({ plan }: { plan: TestPlanRecord }) {
  const { id, projectId, title, steps, chatSessionId = '' } = plan;
  const shown = usePlanRun(id);
  const { run, isRunning } = shown;
  // PlanChat gets this value as it is, so it can tell messages that are not there from an empty
  // chat. The rest of the page works with known, where the two are the same.
  const messages = usePlanMessages(plan, run);
  const known = messages ?? NO_MESSAGES;
  useExportFromConsole({ sessionId: chatSessionId, messages: known, projectId, testPlan: plan });
  useEffect(() => {
    // Nobody needs a notification of a run that they watch.
    appStore.set(showChatAction, chatSessionId);
    // Leaving the page, or changing to another session, takes back the claim that this chat is on
    // screen.
    return () => appStore.set(showChatAction, null);
  }, [chatSessionId]);
  const [tab, setTab] = useState<'steps' | 'chat'>('steps');

  const recorded = useMemo(() => runVideosOf(title), [title]);
  const { openedVideo, videos, openVideo } = useAgentVideos(projectId, chatSessionId, known, recorded);
  // The last such message stands for the latest run that this chat tells of. Its id is also the
  // key under which videos lists that run's recording.
  const runMessage = known.findLast(({ actionName }) => actionName === 'run_test_plan');
  const runVideoId = runMessage?.id;
  const video = runVideoId && videos[runVideoId];
  // A lead agent or a teammate may have run the plan since, and told of it elsewhere.
  const isOfRun = run?.sessionId === chatSessionId || runMessage?.runId === run?.id;
  // Messages of another run must not appear under these steps. If the last run message names r1
  // while run is r2 from another session, isOfRun is false and an empty list goes in. Without a
  // run, the known messages pass through unchanged.
  const ofRun = useMemo(
    () => (run ? messagesOfRun(run, isOfRun ? known : NO_MESSAGES) : known),
    [run, isOfRun, known],
  );
  // If the run is not the one that this chat tells of, runVideoId would point at the wrong
  // recording, so it is held back.
  const openElsewhere = useRemoteRecording(run, chatSessionId, isOfRun ? runVideoId : undefined);

  const editor = useRef<OpenEditor>(null);
  /** What is run is what the user has written. Without it, nothing may run. */
  const saveSteps = async (): Promise<boolean> => {
    // In a narrow window it may lie behind the chat.
    if (id in appStore.get(planDraftsAtom)) flushSync(() => setTab('steps'));
    // flushSync has already applied the change of tab when the editor is asked to save. If no
    // editor is open, the ref is null and the answer is true, so the caller goes on; a false from
    // save() stops it.
    return editor.current?.save() ?? true;
  };
  // startPlanRun gets the id and no steps, so what was written has to be stored before it is
  // called.
  const start = async () => {
    if (await saveSteps()) void startPlanRun(id);
  };
  const needsKey = useAtomValue(llmKeyMissingAtom);
  // Undefined tells LastRun that no retry can be offered, be it for a missing key, a queued run or
  // a place where plans cannot run.
  const retry = canRunPlans() && !needsKey && !shown.isQueued ? () => void start() : undefined;

  // A save that fails ends this before the tab changes, and the question is not sent.
  const ask = async (text: string) => {
    if (!(await saveSteps())) return;
    setTab('chat');
    void sendPlanMessage(id, text);
  };

  const { decideProposal, question } = useProposals(plan);
  const page = useMemo<RunPage>(
    () => ({
      steps,
      // Answers for the one run at hand: without an id, or with that run's id, its results are
      // given. Any other id gets undefined rather than the results of the wrong run.
      stepResultsOf: runId => (run && (!runId || run.id === runId) ? run.stepResults : undefined),
      decideProposal,
    }),
    [steps, run, decideProposal],
  );

  // The live picture needs both a run under way and a video marked as live; otherwise the preview
  // of the device stands in its place.
  const isLive = isRunning && video === 'live';
  const live =
    isLive && runVideoId ? (
      <div className={styles.live}>
        <LiveRun
          key={runVideoId}
          sessionId={chatSessionId}
          videoId={runVideoId}
          onEnlarge={() => openVideo(runVideoId)}
        />
      </div>
    ) : (
      <LiveDevicePreview className={styles.device} projectId={projectId} isAgentLive={false} />
    );
  // Dismissed causes and heal cards wait until the run is over, and the key on HealCards starts
  // them afresh for another run. LastRun opens the video from this chat if it belongs to the run
  // and is recorded, and otherwise gets openElsewhere.
  const planSide = (
    <>
      <RefusedChanges recordId={id} />
      <KeptRoom isEmpty={isRunning}>
        <LastRun
          shown={shown}
          planSteps={steps}
          onRetry={retry}
          onWatch={
            runVideoId && isOfRun && video === 'recorded' ? () => openVideo(runVideoId) : openElsewhere
          }
        />
      </KeptRoom>
      {!isRunning && run && <DismissedCauses run={run} planSteps={steps} onAsk={ask} />}
      {!isRunning && run && <HealCards key={run.id} plan={plan} stepResults={run.stepResults} />}
      <StepsPanel plan={plan} shown={shown} messages={ofRun} editor={editor} />
    </>
  );
  const chatSide = (
    <>
      {live}
      <PlanChat
        plan={plan}
        messages={messages}
        shown={shown}
        saveSteps={saveSteps}
        page={page}
        videos={videos}
        openVideo={openVideo}
      />
    </>
  );
  // useRunFacts is a hook though it is called amid the markup, so no early return may be put
  // anywhere above it in this component.
  return (
    <TwoSides
      data-testid="test-plan-detail"
      data-test-plan-id={id}
      {...useRunFacts(id, chatSessionId)}
      ariaLabel="Plan"
      header={<PlanHeader plan={plan} shown={shown} onRun={start} />}
      sides={[
        { value: 'steps', label: 'Steps', content: planSide },
        { value: 'chat', label: 'Chat', content: chatSide },
      ]}
      shown={tab}
      onShow={setTab}
    >
      <RunAnnouncement shown={shown} />
      {openedVideo}
      {question}
    </TwoSides>
  );
}

/** For whoever watches the page from outside, such as a test of the whole application. */
function useRunFacts(planId: string, sessionId: string): Record<`data-${string}`, string> {
  // A plan without an entry in the atom counts as idle.
  const phase = useAtomValue(runPhaseAtom)[planId] ?? 'idle';
  const { mode, initialized, hasKey } = useAtomValue(llmAccessAtom);
  const needsKey = useAtomValue(llmKeyMissingAtom);
  const flag = (isSet: boolean) => (isSet ? '1' : '0');
  return {
    'data-run-phase': phase,
    'data-has-session': flag(sessionId !== ''),
    'data-llm-mode': mode,
    'data-llm-initialized': flag(initialized),
    'data-llm-has-key': flag(hasKey),
    'data-requires-api-key': flag(needsKey),
  };
}
