/*
 * Shows the self-tests as a table and lets the user load, choose, start and stop them. The page
 * keeps no state of its own: it reads selfTestsAtom, and its controls call the functions of
 * selfTests.ts, which change that atom and so render the page again. Tests lays out the table and
 * sums up the ended tests, TestRow shows one entry, and Status turns a result's status into icon
 * and text. Because the state lives in the store, results and selection are still there after
 * leaving the page and coming back.
 */
import { appStore, openChatTabAction, showChatLimit } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Circle, CircleAlert, CircleCheck, Play, Square, TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { useNavigate, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { Input } from '../../kit/Input.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { Select } from '../../kit/Select.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { Checkbox } from '../../kit/Toggles.tsx';
import { routePaths } from '../../routePaths.ts';
import styles from './SelfTestPage.module.css';
import {
  changeSelfTests,
  loadSelfTests,
  runSelfTests,
  type SelfTestEntry,
  type SelfTestStatus,
  selectTest,
  selfTestsAtom,
  stopSelfTests,
} from './selfTests.ts';
import type { SelfTestCase } from './testList.ts';

/**
 * The atom holds this choice as the boolean snapshotOnly; the page translates between the two in
 * both directions.
 */
const VIEWS = [
  { value: 'vision', label: 'Vision + Snapshot' },
  { value: 'snapshot', label: 'Snapshot only' },
] as const;

/** For the people who build the agents. No control leads here. */
export function SelfTestPage() {
  const { projectId = '' } = useParams();
  const { baseUrl, snapshotOnly, entries, isLoading, isRunning, error } = useAtomValue(selfTestsAtom);
  // Loads the list only while there is none, so returning to the page keeps earlier results. It
  // reads the store directly, and needs no dependencies for that. A failed load leaves the list
  // empty, and the next visit tries again.
  useEffect(() => {
    if (appStore.get(selfTestsAtom).entries.length === 0) void loadSelfTests();
  }, []);
  // Keeps the order of the list, not that of the clicks, and the tests run in this order.
  const selected = entries.filter(({ isSelected }) => isSelected);
  // Passes on the bare test cases; runSelfTests finds the matching entries again by id.
  const run = (chosen: readonly SelfTestEntry[]) =>
    void runSelfTests(
      projectId,
      chosen.map(({ test }) => test),
    );
  return (
    <div className={styles.page}>
      <PageHeader
        title="Self-Test"
        divider={false}
        subtitle="Run the AI agent against self-testing pages and verify results automatically."
      />
      <div className={styles.toolbar}>
        <Input
          aria-label="Self-testing app URL"
          placeholder="Self-testing app URL"
          className={styles.address}
          value={baseUrl}
          disabled={isRunning}
          onChange={({ target }) => changeSelfTests({ baseUrl: target.value })}
        />
        <Button disabled={isRunning || isLoading} onClick={loadSelfTests}>
          {isLoading ? 'Loading...' : 'Refresh'}
        </Button>
        <Select
          ariaLabel="What agents see"
          options={VIEWS}
          value={snapshotOnly ? 'snapshot' : 'vision'}
          disabled={isRunning}
          onChange={value => changeSelfTests({ snapshotOnly: value === 'snapshot' })}
        />
        {isRunning ? (
          <Button variant="danger" icon={<Square size={14} />} onClick={stopSelfTests}>
            Stop
          </Button>
        ) : (
          <>
            <Button
              variant="primary"
              icon={<Play size={14} />}
              disabled={entries.length === 0}
              onClick={() => run(entries)}
            >
              Run All
            </Button>
            <Button icon={<Play size={14} />} disabled={selected.length === 0} onClick={() => run(selected)}>
              Run Selected ({selected.length})
            </Button>
          </>
        )}
      </div>
      {error && <Notice tone="danger">{error}</Notice>}
      {entries.length > 0 && <Tests entries={entries} isRunning={isRunning} />}
    </div>
  );
}

interface TestsProps {
  entries: readonly SelfTestEntry[];
  isRunning: boolean;
}

function Tests({ entries, isRunning }: TestsProps) {
  // True for an empty list as well, but the page renders this component only when there are
  // entries.
  const areAllSelected = entries.every(({ isSelected }) => isSelected);
  // Tests without a result and the one still running are left out, so the summary counts against
  // what has ended, not against the whole list. With ten tests, three ended and two of them
  // passed, it reads "2/3 tests passed".
  const ended = entries.filter(({ result }) => result && result.status !== 'running');
  const passedCount = ended.filter(({ result }) => result?.status === 'pass').length;
  return (
    <>
      <div className={styles.frame}>
        <table className={styles.tests}>
          <thead>
            <tr>
              <th>
                <Checkbox
                  ariaLabel="Select all"
                  checked={areAllSelected}
                  disabled={isRunning}
                  onChange={next => {
                    // Writes the new state into every entry, one store update for each, whatever
                    // its state was before.
                    for (const { test } of entries) selectTest(test.id, next);
                  }}
                />
              </th>
              {['Test', 'Expected', 'Status', 'Steps', 'Time', 'Context'].map(title => (
                <th key={title}>{title}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {entries.map(entry => (
              <TestRow key={entry.test.id} entry={entry} isRunning={isRunning} />
            ))}
          </tbody>
        </table>
      </div>
      {ended.length > 0 && (
        <p role="status" className={styles.summary} data-passed={passedCount === ended.length}>
          {passedCount}/{ended.length} tests passed
        </p>
      )}
    </>
  );
}

interface TestRowProps {
  entry: SelfTestEntry;
  isRunning: boolean;
}

function TestRow({ entry: { test, isSelected, result }, isRunning }: TestRowProps) {
  const navigate = useNavigate();
  // Takes the project from the result rather than from the route, as a result may stem from a run
  // in another project.
  const openChat = async (projectId: string, sessionId: string) => {
    // When the tab cannot be opened, the user gets the notice about the chat limit and stays on
    // this page; navigation happens only after the tab is there.
    if (!appStore.set(openChatTabAction, { projectId, sessionId })) return showChatLimit('open');
    await navigate(routePaths.projectAssistant(projectId));
  };
  // The name becomes a link as soon as the result has a session, so even while the test still
  // runs. A missing or zero duration or token count shows as a dash; 2340 ms reads "2.3s" and
  // 12500 tokens "12.5k".
  return (
    <tr>
      <td>
        <Checkbox
          ariaLabel={`Select ${test.label}`}
          checked={isSelected}
          disabled={isRunning}
          onChange={next => selectTest(test.id, next)}
        />
      </td>
      <td>
        {result?.sessionId ? (
          <button
            type="button"
            title="Open session in Agent tab"
            className={styles.link}
            onClick={() => openChat(result.projectId, result.sessionId as string)}
          >
            {test.label}
          </button>
        ) : (
          test.label
        )}
        {result?.failure && <p className={styles.failure}>{result.failure}</p>}
      </td>
      <td>{expectationOf(test)}</td>
      <td>
        <Status status={result?.status} />
      </td>
      <td>
        {result ? result.passedSteps : '—'}/{test.steps.length}
      </td>
      <td>{result?.durationMs ? `${(result.durationMs / 1000).toFixed(1)}s` : '—'}</td>
      <td>{result?.tokenCount ? `${(result.tokenCount / 1000).toFixed(1)}k` : '—'}</td>
    </tr>
  );
}

/**
 * Judges by the first step alone; assertions of later steps do not show in this column. A reported
 * issue together with the status "blocked" gives "Issue + Blocked", and a first step without
 * assertions gives "Complete".
 */
function expectationOf({ steps: [first] }: SelfTestCase): string {
  const { reportedIssue, reportStatus } = first?.assert ?? {};
  if (reportStatus === 'blocked') return reportedIssue ? 'Issue + Blocked' : 'Blocked';
  return reportedIssue ? 'Reports Issue' : 'Complete';
}

/**
 * Running has no icon on purpose of the lookup below: Status draws a spinner wherever Icon is
 * missing.
 */
const STATUSES: Record<SelfTestStatus, { label: string; Icon?: typeof Circle }> = {
  running: { label: 'Running' },
  pass: { label: 'Pass', Icon: CircleCheck },
  fail: { label: 'Fail', Icon: CircleAlert },
  error: { label: 'Error', Icon: TriangleAlert },
};

function Status({ status }: { status?: SelfTestStatus }) {
  // No status means that the test has no result yet, which shows as "Pending" and leaves
  // data-status off the element.
  const { label, Icon } = status ? STATUSES[status] : { label: 'Pending', Icon: Circle };
  return (
    <span className={styles.status} data-status={status}>
      {Icon ? <Icon size={14} /> : <Spinner size={14} />}
      {label}
    </span>
  );
}
