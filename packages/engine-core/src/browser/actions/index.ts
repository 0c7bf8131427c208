/*
 * Merges the imported families of handlers into one table, in which an action is found by its
 * name. The type of the table asks for a handler for each `EngineActionName`, so a name that no
 * family covers does not compile.
 */
import type { BrowserActionName } from '../../contracts/browserService.ts';
import type { ActionHandlers } from './action.ts';
import { draggingActions } from './dragging.ts';
import { fieldActions } from './fields.ts';
import { keyboardActions } from './keyboard.ts';
import { lookingActions } from './looking.ts';
import { navigatingActions } from './navigating.ts';
import { pointerActions } from './pointer.ts';
import { requestActions } from './requests.ts';
import { scriptActions } from './scripts.ts';
import { scrollingActions } from './scrolling.ts';
import { tabActions } from './tabs.ts';
import { uploadActions } from './uploads.ts';
import { waitingActions } from './waiting.ts';

/** Every action of the engine. The host adds the one that types a stored secret. */
export type EngineActionName = Exclude<BrowserActionName, 'type_project_credential_at'>;

/**
 * Where two families declare the same name, the later spread wins without any complaint.
 */
export const ACTIONS: ActionHandlers<EngineActionName> = {
  ...lookingActions,
  ...navigatingActions,
  ...pointerActions,
  ...draggingActions,
  ...fieldActions,
  ...keyboardActions,
  ...uploadActions,
  ...scrollingActions,
  ...waitingActions,
  ...tabActions,
  ...requestActions,
  ...scriptActions,
};
