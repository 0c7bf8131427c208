import {
  appStore,
  canRunPlans,
  loadLabelsAction,
  loadProjectFilesAction,
  loadProjectTestPlansAction,
  startPlanRun,
  testPlansAtom,
  useMediaQuery,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ClipboardList } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { Link, useParams } from 'react-router';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { TabPanel, Tabs } from '../../kit/Tabs.tsx';
import { useAgentVideos } from '../../parts/media/useAgentVideos.tsx';
import type { OpenEditor } from '../../parts/plan/StepsEditor.tsx';
import { LiveRun } from '../../parts/run/LiveRun.tsx';
import type { RunPage } from '../../parts/run/runContext.ts';
import { runVideosOf } from '../../parts/run/runVideos.ts';
import { routePaths } from '../../routePaths.ts';
import { HealCards } from './HealCards.tsx';
import { LastRun, RunAnnouncement } from './LastRun.tsx';
import { PlanChat } from './PlanChat.tsx';
import { PlanHeader } from './PlanHeader.tsx';
import { StepsPanel } from './StepsPanel.tsx';
import styles from './TestPlanPage.module.css';
import { usePlanMessages } from './usePlanMessages.ts';
import { usePlanRun } from './usePlanRun.ts';
import { useProposals } from './useProposals.tsx';

/** The page of the plan that the address names. */
export function TestPlanRoutePage() {
  const { projectId = '', planId = '' } = useParams();
  const plans = useAtomValue(testPlansAtom)[projectId];
  const [isLoaded, setIsLoaded] = useState(false);
  useEffect(() => {
    // What could not be loaded stands in the lists' own errors, and what is known stays.
    const ignore = () => {};
    appStore.set(loadLabelsAction, projectId).catch(ignore);
    appStore.set(loadProjectFilesAction, projectId).catch(ignore);
    void appStore
      .set(loadProjectTestPlansAction, projectId)
      .catch(ignore)
      .then(() => setIsLoaded(true));
  }, [projectId]);

  const plan = plans?.find(({ id }) => id === planId);
  if (plan) return <TestPlanPage key={planId} plan={plan} />;
  if (!isLoaded) return null;
  return (
    <EmptyState
      icon={<ClipboardList size={28} />}
      title="Test plan not found"
      action={<Link to={routePaths.projectAssistant(projectId)}>Back to the chat</Link>}
    >
      It may have been deleted.
    </EmptyState>
  );
}

const NO_MESSAGES: never[] = [];

/** Steps and chat side by side need this much, beside the sidebar. */
const WIDE = '(min-width: 1160px)';

/** A saved plan: its steps lead, and whoever runs it can be talked to. */
function TestPlanPage({ plan }: { plan: TestPlanRecord }) {
  const { id, projectId, title, steps, chatSessionId = '' } = plan;
  const shown = usePlanRun(id);
  const { run, isRunning } = shown;
  const messages = usePlanMessages(chatSessionId || undefined, run);
  const known = messages ?? NO_MESSAGES;
  const isWide = useMediaQuery(WIDE);
  const [tab, setTab] = useState<'steps' | 'chat'>('steps');

  const recorded = useMemo(() => runVideosOf(title), [title]);
  const { openedVideo, videos, openVideo } = useAgentVideos(projectId, chatSessionId, known, recorded);
  const runVideoId = known.findLast(({ actionName }) => actionName === 'run_test_plan')?.id;
  const video = runVideoId && videos[runVideoId];

  const editor = useRef<OpenEditor>(null);
  const start = async () => {
    // What is run is what the user sees.
    if (editor.current && !(await editor.current.save())) return;
    void startPlanRun(id);
  };
  const retry = canRunPlans() ? () => void start() : undefined;

  const { decideProposal, question } = useProposals(plan);
  const page: RunPage = {
    steps,
    stepResultsOf: runId => (run && (!runId || run.id === runId) ? run.stepResults : undefined),
    async decideProposal(messageId, decision) {
      const message = known.find(each => each.id === messageId);
      if (message) await decideProposal(message, decision);
    },
  };

  const live = isRunning && runVideoId && video === 'live' && (
    <div className={styles.live}>
      <LiveRun
        key={runVideoId}
        sessionId={chatSessionId}
        videoId={runVideoId}
        onEnlarge={() => openVideo(runVideoId)}
      />
    </div>
  );
  const header = <PlanHeader plan={plan} shown={shown} onRun={start} />;
  const planSide = (
    <>
      <LastRun
        shown={shown}
        onRetry={retry}
        onWatch={runVideoId && video === 'recorded' ? () => openVideo(runVideoId) : undefined}
      />
      {!isRunning && run && <HealCards key={run.id} planId={id} stepResults={run.stepResults} />}
      <StepsPanel plan={plan} shown={shown} messages={known} editor={editor} />
    </>
  );
  const chat = (
    <PlanChat
      plan={plan}
      messages={messages}
      shown={shown}
      page={page}
      videos={videos}
      openVideo={openVideo}
    />
  );
  return (
    <div data-testid="test-plan-detail" className={isWide ? styles.wide : styles.tabbed}>
      <RunAnnouncement shown={shown} />
      {openedVideo}
      {question}
      {isWide ? (
        <>
          <div className={styles.plan}>
            <div className="page-col">
              {header}
              {planSide}
            </div>
          </div>
          <div className={styles.side}>
            {live}
            {chat}
          </div>
        </>
      ) : (
        <>
          <div className="page-col">{header}</div>
          <Tabs
            ariaLabel="Plan"
            className={styles.tabs}
            value={tab}
            onChange={setTab}
            tabs={[
              { value: 'steps', label: 'Steps' },
              { value: 'chat', label: 'Chat' },
            ]}
          >
            <TabPanel value="steps">
              <div className="page-col">
                {live}
                {planSide}
              </div>
            </TabPanel>
            <TabPanel value="chat">{chat}</TabPanel>
          </Tabs>
        </>
      )}
    </div>
  );
}
