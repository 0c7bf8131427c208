import type {
  BrowserActionArgs,
  BrowserActionName,
  EnvStateMetadata,
} from '../../contracts/browserService.ts';
import type { FullPicture } from '../capture/fullPage.ts';
import type { BrowserSession } from '../sessions/session.ts';

/** Models write the arguments, so a handler checks what it relies on. */
type Unchecked<Args> = { readonly [Name in keyof Args]?: unknown };

export interface ActionCall<Name extends BrowserActionName = BrowserActionName> {
  session: BrowserSession;
  action: Name;
  args: Unchecked<BrowserActionArgs[Name]>;
}

/** What an action adds to the state of the page, which is captured after it. */
export interface ActionOutcome {
  metadata?: EnvStateMetadata;
  /** Of the whole page */
  picture?: FullPicture;
  /** The model asked for the whole outline. */
  fullOutline?: boolean;
}

/**
 * Carries out one action and waits until its effect shows. Throws when it cannot be carried out; a failure that the
 * model should see together with the page comes back in `metadata.error`.
 */
export type ActionHandler<Name extends BrowserActionName> = (
  call: ActionCall<Name>,
) => Promise<ActionOutcome>;

/** One family of actions, declared in one file beside what carries them out. */
export type ActionHandlers<Name extends BrowserActionName = BrowserActionName> = {
  [Each in Name]: ActionHandler<Each>;
};
