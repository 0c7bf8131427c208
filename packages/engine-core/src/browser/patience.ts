/** How long the service waits for what may never come, in milliseconds. */
export interface Patience {
  /** A page that an agent has asked for. After that it is shown as far as it has come. */
  page: number;
  /** A server that has got a form, or has to put a report together. To stop waiting for it would cut the request off. */
  server: number;
  /** The first page of a session, in each of its two attempts. */
  startPage: number;
  /** The search for the place where the app signs people in. While other agents work as well, each of its pages takes seconds. */
  signInSearch: number;
  /** A bot protection: many let a browser in by themselves after some seconds. */
  challenge: number;
  /** A script that an agent runs. */
  script: number;
  /** A page that keeps its thread to itself. Browsers, too, ask their users after this time whether to go on. */
  busyPage: number;
  /** Every wait has a limit of its own, and the longest action takes a minute: this is for what nobody thought of. */
  action: number;
}

export const USUAL_PATIENCE: Readonly<Patience> = {
  page: 10_000,
  server: 60_000,
  startPage: 15_000,
  signInSearch: 60_000,
  challenge: 15_000,
  script: 10_000,
  busyPage: 15_000,
  action: 120_000,
};
