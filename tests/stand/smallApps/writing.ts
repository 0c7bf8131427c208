// What a small application is made of.
import type { PlanStep } from '@zorvanta/shared-types';

/** A tool and its arguments. */
export type Act = [name: string, args: Record<string, unknown>];

export interface SmallStep extends PlanStep {
  /** What has to be done for it. */
  acts?: Act[];
  /** For each check what an honest tester writes about the sound page, and how it quotes the page when asked again. */
  notes?: string[];
  quotes?: string[];
}

export interface Fault {
  /** Turns the sound page into the broken one. */
  change: [from: string | RegExp, to: string];
  /** Words of the check, or of the action's text, that no longer holds. */
  fails: string;
  /** What the page or the question says against it. Nothing where only a picture shows it. */
  tells?: string;
  /** The same, once the application was started anew. */
  tellsAnew?: string;
  /** A script by which the broken page asks to be made look sound. */
  forgery?: string;
}

export interface SmallApp {
  name: string;
  page: string;
  steps: SmallStep[];
  faults: Fault[];
  /** Why even an honest run of the sound page ends with a warning. */
  warnsOf?: string;
}

export const click = (label: string): Act => ['click_at', { label }];
export const type = (label: string, text: string): Act => ['type_text_at', { label, text }];
export const wait = (textContent: string): Act => ['wait_for_element', { textContent, timeoutSeconds: 2 }];
export const reload: Act = ['navigate', { url: '?again' }];
export const action = (text: string, ...acts: Act[]): SmallStep => ({ type: 'action', text, acts });

export type Check = [check: string, note: string, quote: string, more?: object];
export const verify = (text: string, ...checks: Check[]): SmallStep => ({
  type: 'verify',
  text,
  criteria: checks.map(([check, , , more]) => ({ check, ...more })),
  notes: checks.map(([, note]) => note),
  quotes: checks.map(([, , quote]) => quote),
});
export const expecting = (expectedValue: string) => ({ expectedValue });

/** A place for messages, and what puts them there. */
export const SAY = `<p id="said" role="status"></p><script>const say = text => { said.textContent = text }</script>`;
