/** What the agent has seen last, so that the next answer can tell what changed. */
export class SessionView {
  outline: string | undefined;
}
