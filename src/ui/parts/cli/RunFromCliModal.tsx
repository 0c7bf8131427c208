/*
 * Shows a command that runs plans from a terminal, with a key requested when the dialog opens.
 * Key, plan or label filter, parallel setting and engine go into buildCliRunCommand; the screen
 * gets the result with its key masked, the copy button the whole of it. Until there is a command,
 * the dialog shows that it waits, why the key failed, or that an id was refused. The summary and
 * the usage reports draw on the same filtered list, so their counts agree.
 */
import {
  batchParallelModeAtom,
  hostFailureText,
  labelsAtom,
  requestCliQuickstartKey,
  testPlanListFilterAtom,
  testPlansAtom,
  trackEvent,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Modal, ModalActions } from '../../kit/Modal.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { useCopy } from '../../kit/useCopy.ts';
import { buildCliRunCommand, maskServiceKey } from './cliCommand.ts';
import styles from './RunFromCliModal.module.css';

export interface RunFromCliProps {
  projectId: string;
  /** Without one, the plans that the list shows. */
  plan?: { id: string; title: string };
}

/**
 * The values also form the type of the engine state below, which is why the list is constant.
 */
const ENGINES = [
  { value: 'cloud', label: 'Cloud', description: 'Use Zorvanta hosted execution engine' },
  { value: 'local', label: 'Local', description: 'Run with your local engine configuration' },
] as const;

/** The command that runs plans from a terminal. To be drawn only while it is open: its key serves a single time. */
export function RunFromCliModal({ projectId, plan, onClose }: RunFromCliProps & { onClose: () => void }) {
  const { key, failure, retry } = useQuickstartKey(projectId);
  const { labelIds } = useAtomValue(testPlanListFilterAtom(projectId));
  const isParallel = useAtomValue(batchParallelModeAtom);
  const [engine, setEngine] = useState<(typeof ENGINES)[number]['value']>('cloud');
  const isLocal = engine === 'local';
  // Undefined while there is no key, null when an id was refused: the two lead to different texts
  // below. With a plan given, its id counts and the labels are ignored.
  const command = key && buildCliRunCommand({ key, planId: plan?.id, labelIds, isParallel, isLocal });
  // The empty string just satisfies the hook, as the copy button is drawn only when there is a
  // command.
  const { isCopied, copy } = useCopy(command || '');
  useReports({ projectId, plan }, { engine, isParallel, isCopied, command });

  return (
    <Modal open title="Run from CLI" maxWidth={560} testId="cli-modal" showClose onClose={onClose}>
      {failure && (
        <Notice tone="danger" data-testid="cli-modal-key-error" onRetry={retry}>
          Couldn't generate key. {failure}
        </Notice>
      )}
      {!failure && !key && <p role="status">Generating a one-time key for the CLI…</p>}
      {key && !command && (
        <Notice tone="danger">
          These plans cannot be run from a terminal: their ids are not of our form.
        </Notice>
      )}
      {command && (
        <>
          <p>
            <Summary projectId={projectId} plan={plan} />
          </p>
          <SettingRow title="CLI engine">
            <Select
              ariaLabel="CLI engine"
              testId="cli-engine-mode"
              options={ENGINES}
              value={engine}
              onChange={setEngine}
            />
          </SettingRow>
          <pre className={styles.command} data-testid="cli-modal-command">
            {maskServiceKey(command)}
          </pre>
          <ModalActions>
            <Button variant="primary" data-testid="cli-modal-copy" onClick={copy}>
              {isCopied ? 'Copied' : 'Copy command'}
            </Button>
          </ModalActions>
        </>
      )}
    </Modal>
  );
}

/**
 * Requests a key on opening, for another project, and whenever retry raises the counter, whose
 * number has no other use. The cleanup aborts the request that is still under way.
 */
function useQuickstartKey(projectId: string) {
  const [attempts, setAttempts] = useState(0);
  const [key, setKey] = useState<string>();
  const [failure, setFailure] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew.
  useEffect(() => {
    const closing = new AbortController();
    // Takes the old failure away, so that a retry shows the waiting text again.
    setFailure(undefined);
    // A request aborted by closing may reject as well, and that is no failure to show.
    requestCliQuickstartKey(projectId, closing.signal).then(setKey, (error: unknown) => {
      if (!closing.signal.aborted) setFailure(hostFailureText(error));
    });
    return () => closing.abort();
  }, [projectId, attempts]);
  return { key, failure, retry: () => setAttempts(count => count + 1) };
}

/** What the list is filtered by, and what that leaves of it. */
function useTagged(projectId: string) {
  const { labelIds } = useAtomValue(testPlanListFilterAtom(projectId));
  // Labels and plans that are not there yet for this project count as empty lists.
  const labels = (useAtomValue(labelsAtom)[projectId] ?? []).filter(({ id }) => labelIds.includes(id));
  const all = useAtomValue(testPlansAtom)[projectId] ?? [];
  // The tool knows labels, but no search.
  const tagged = all.filter(each => each.labels?.some(id => labelIds.includes(id)));
  // A plan needs just one of the labels: with a filter of A and B, a plan that has B alone is in.
  // Without a filter nothing is tagged, so callers must turn to the full list then.
  return { labels, all, tagged };
}

interface Offered {
  engine: string;
  isParallel: boolean;
  isCopied: boolean;
  command: string | null | undefined;
}

/** Tells those who make the product how the command is used. */
function useReports(
  { projectId, plan }: RunFromCliProps,
  { engine, isParallel, isCopied, command }: Offered,
): void {
  const { labels, all, tagged } = useTagged(projectId);
  // A ref, because the cleanup below runs with the values of the render that set it up, and a
  // state read there would still say false.
  const wasCopied = useRef(false);
  // An effect event reads the latest values without being a dependency. As a plain dependency, a
  // switch of engine would report another opening.
  const report = useEffectEvent((name: string, facts: object) =>
    trackEvent(name, '', {
      projectId,
      selected_label_count: plan ? 0 : labels.length,
      filtered_plan_count: plan ? 1 : (labels.length > 0 ? tagged : all).length,
      total_plan_count: all.length,
      selected_plan_id: plan?.id ?? null,
      execution_engine: engine,
      ...facts,
    }),
  );
  const reportOpening = useEffectEvent(() =>
    report('cli_modal_opened', { entry_point: plan ? 'test_plan_header' : 'test_plans_toolbar' }),
  );
  // Pairs each opening with one dismissal, which carries the time between the two and whether
  // anything was copied. Another project ends one pair and begins the next.
  useEffect(() => {
    const openedAt = Date.now();
    reportOpening();
    return () => {
      const facts = { dwell_ms: Date.now() - openedAt, copied: wasCopied.current };
      trackEvent('cli_modal_dismissed', '', { projectId, ...facts });
    };
  }, [projectId]);
  // Just the length of the command is sent, as its text contains the key.
  const reportCopy = useEffectEvent(() =>
    report('cli_command_copied', {
      mode: isParallel ? 'parallel' : 'sequential',
      command_length: command?.length,
    }),
  );
  // Reports when the mark turns to copied, and not when it goes out again. Switching the engine in
  // between reports nothing.
  useEffect(() => {
    if (!isCopied) return;
    wasCopied.current = true;
    reportCopy();
  }, [isCopied]);
}

/** What the command will run. */
function Summary({ projectId, plan }: RunFromCliProps) {
  // Has to describe the same choice that the command makes: a plan first, then the labels, then
  // the whole project.
  const { labels, all, tagged } = useTagged(projectId);
  const isParallel = useAtomValue(batchParallelModeAtom);
  if (plan) {
    return (
      <>
        Will run plan <code>{plan.title}</code> ({plan.id}) in {isParallel ? 'parallel' : 'sequential'} mode.
      </>
    );
  }
  const manner = isParallel ? 'in parallel' : 'sequentially';
  const plans = (count: number) => `${count} plan${count === 1 ? '' : 's'}`;
  // Comes before the check for no matches, since without labels the tagged list is empty although
  // all plans will run.
  if (labels.length === 0) return `Will run all ${plans(all.length)} in this project, ${manner}.`;
  if (tagged.length === 0) return 'Will run 0 plans — current label filter matches nothing.';
  const names = labels.map(({ name }) => `\`${name}\``).join(', ');
  // Three plans under labels a and b in parallel mode read: "Will run 3 plans tagged `a`, `b` (any
  // of these), in parallel."
  return `Will run ${plans(tagged.length)} tagged ${names}${labels.length > 1 ? ' (any of these)' : ''}, ${manner}.`;
}
