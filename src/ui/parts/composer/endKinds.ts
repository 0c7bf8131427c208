/** The turn ended with the page that it ran in. No agent announces this one. */
export const CUT_OFF = 'cut_off';

const LABELS: Readonly<Record<string, string | undefined>> = {
  loop_block: 'Stopped — no visible progress (loop guard)',
  supervisor_halted: 'Stopped by the progress supervisor',
  agent_blocked: 'Stopped — the agent hit a blocking obstacle',
  max_iterations: 'Paused — step limit reached',
  run_backstop: 'Stopped — no progress toward the objective',
  engine_lost: 'Engine connection lost — session ended unexpectedly',
  [CUT_OFF]: 'Interrupted — the window was closed or reloaded. Run again, or write how to go on.',
};

/** Why the agent stopped before it was done. Nothing for an ordinary end. */
export function endKindLabel(endKind: string | null | undefined): string | undefined {
  return endKind ? LABELS[endKind] : undefined;
}
