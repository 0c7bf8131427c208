// What the model and the user read when an agent goes in circles. The first words of the structural stop are how the
// Coordinator knows it.

export const loopStopMessages = {
  infra: (timeouts: number, url: string) =>
    `backend_unresponsive: ${timeouts} consecutive drain timeouts on ${url || 'unknown url'}. The backend is not responding to writes. Auto-stopping.`,
  structural: (actions: number) =>
    `Structural loop: ${actions} actions in a row brought nothing new: no new page, control, value, request, fact or issue. Auto-stopping.`,
  sameAction: (name: string, times: number) =>
    `Repeated action "${name}" detected ${times} times without progress. Auto-stopping.`,
};

export const loopWarnings = {
  sameAction: (name: string, times: number) =>
    `This is the ${times}th time that "${name}" on the same target had no effect. Do not try it again: find out what it needs first (a disabled, loading or gated control is expected behaviour), report it if an enabled control does nothing, or go on with something else. The run is stopped if you go on like this.`,
  noProgress: (actions: number) =>
    `Your last ${actions} actions brought nothing new: no new page, control, value, request, fact or issue. Note down or report what you have found out, go on with something that you have not tried yet, or finish with your report. The run is stopped if you go on like this.`,
};
