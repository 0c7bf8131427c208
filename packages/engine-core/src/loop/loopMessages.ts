// What the model and the user read when an agent goes in circles. The first words of the structural and the
// screen-cycling stop are how the Coordinator knows them.

const CHECK_THE_TARGET = 'disabled, inert, aria-disabled, loading, or gated by unmet prerequisites';
const REPORT_ONLY_WITH_EVIDENCE =
  'Only report an issue when an enabled target still fails with durable evidence';

export const loopStopMessages = {
  infra: (timeouts: number, url: string | null) =>
    `backend_unresponsive: ${timeouts} consecutive drain timeouts on ${url ?? 'unknown url'}. The backend is not responding to writes. Auto-stopping.`,
  structural: (actions: number) =>
    `Structural loop: ${actions} substantive actions without a recognised progress milestone. Each action changes the screen but the task is not converging. Auto-stopping. Try a completely different approach: navigate to a different page, use a different workflow entry point, or ask the user for guidance.`,
  sameAction: (name: string, times: number) =>
    `Repeated action "${name}" detected ${times} times without progress. Auto-stopping.`,
  screenCycling: (revisits: number) =>
    `No screen progress detected after ${revisits} actions — the page keeps cycling between the same states. Auto-stopping.`,
  cumulativeWarnings: (warnings: number) =>
    `Cumulative loop warnings: ${warnings} warnings fired this step without the agent recovering. Auto-stopping.`,
};

export const loopWarnings = {
  sameAction: (name: string, times: number) =>
    `Loop detected: "${name}" attempted ${times} times on the same target without progress. Do NOT retry this action. Reassess the latest tool result and page state first. If the target is ${CHECK_THE_TARGET}, satisfy those prerequisites or treat the no-op as expected UX. ${REPORT_ONLY_WITH_EVIDENCE}.`,
  screenRevisits: (revisits: number) =>
    `No screen progress: the page keeps returning to previously seen states (${revisits} consecutive). The current action is not having the intended effect. Do NOT retry. Reassess whether the target is ${CHECK_THE_TARGET}. ${REPORT_ONLY_WITH_EVIDENCE}; otherwise satisfy prerequisites or ask for guidance.`,
};
