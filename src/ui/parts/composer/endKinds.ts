const LABELS: Readonly<Record<string, string | undefined>> = {
  loop_block: 'Stopped — no visible progress (loop guard)',
  supervisor_halted: 'Stopped by the progress supervisor',
  agent_blocked: 'Stopped — the agent hit a blocking obstacle',
  max_iterations: 'Paused — step limit reached',
  run_backstop: 'Stopped — no progress toward the objective',
  engine_lost: 'Engine connection lost — session ended unexpectedly',
};

/** Why the agent stopped before it was done. Nothing for an ordinary end. */
export function endKindLabel(endKind: string | null | undefined): string | undefined {
  return endKind ? LABELS[endKind] : undefined;
}
