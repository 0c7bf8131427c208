// What the model reads of an action on the app.
import { actionsOf, browserActionsOf } from '../contracts/actionKinds.ts';
import type { EnvState, EnvStateMetadata, ScriptResult } from '../contracts/browserService.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import { canvasStrategyEnabled } from '../ground/featureFlags.ts';

const CANVAS_COORDINATE_ACTIONS: ReadonlySet<string> = new Set([
  ...browserActionsOf('click', 'menu'),
  'type_text_at',
]);
export const CANVAS_DISPATCH_CAVEAT =
  'dispatched; canvas UI gives no DOM confirmation — verify the effect before you go on.';

/** They took place, and the error is what came of them. All others have not done what they were asked for. */
const ANSWERED_BY_ERROR = actionsOf('check', 'ask', 'script');

interface RunJsResultPayload {
  runJsResultStatus: 'success' | 'empty' | 'undefined_return' | 'error';
  runJsResultNote?: string;
  runJsResult?: ScriptResult;
}

/** What the app shows, as text: its outline, and what happened on it. */
export const pageTextOf = ({ aiSnapshot, domChanges }: Partial<EnvState> = {}): string =>
  [aiSnapshot, domChanges].filter(Boolean).join('\n\n');

/**
 * The outline stands in `pageSnapshot` alone: older ones are taken out of the conversation there, and a copy elsewhere
 * would stay in it for good.
 */
export function describeForModel(
  actionName: string,
  args: Record<string, unknown>,
  observation: EnvState,
): ToolResponse {
  const { url, aiSnapshot, snapshotKind, metadata = {} } = observation;
  const pageSnapshot = pageTextOf(observation);
  const response: ToolResponse = {
    url,
    status: metadata.error && !ANSWERED_BY_ERROR.has(actionName) ? 'error' : 'ok',
    ...(actionName === 'run_js' && buildRunJsResultPayload(metadata)),
    ...(pageSnapshot && { pageSnapshot }),
    // What merely happened on the page must not take the place of the outline that the model has read before.
    ...(pageSnapshot && (!aiSnapshot || snapshotKind === 'incremental') && { snapshotKind: 'incremental' }),
    ...tellMetadata(metadata),
  };
  if (isBlindCanvasAction(actionName, args, observation)) {
    response.note = [metadata.note, CANVAS_DISPATCH_CAVEAT].filter(Boolean).join(' ');
  }
  return response;
}

const isSet = (value: unknown): boolean => Boolean(value);
const isGiven = (value: unknown): boolean => value !== undefined && value !== null;
const isFilledList = (value: unknown): boolean => Array.isArray(value) && value.length > 0;
const isNeverTold = (): boolean => false;

/** When the model reads each field, in the order in which it reads them. */
const METADATA_FOR_MODEL: Record<keyof EnvStateMetadata, (value: unknown) => boolean> = {
  elementType: isSet,
  valueBefore: isGiven,
  valueAfter: isGiven,
  valueMismatch: isSet,
  typedIntoField: isSet,
  inputType: isSet,
  error: isSet,
  note: isSet,
  availableOptions: isSet,
  storedAssets: isSet,
  accept: isSet,
  multiple: isGiven,
  fileCount: isGiven,
  suggestedFiles: isFilledList,
  clickedElement: isSet,
  clickTarget: isSet,
  httpResponse: isSet,
  downloadFilename: isSet,
  downloadUrl: isSet,
  activeTab: isSet,
  tabCount: isGiven,
  tabUrls: isFilledList,
  pendingExtensionPopup: isSet,
  scopedNavigation: isSet,
  crossEnvironmentContainment: isSet,
  incidentalExternalLogin: isSet,
  navigateMeta: isSet,
  events: isSet,
  // Told as `runJsResult`.
  jsResult: isNeverTold,
  pageSettled: isNeverTold,
  noObservedEffect: isNeverTold,
  effectObserved: isNeverTold,
};

const FIELDS = Object.keys(METADATA_FOR_MODEL) as (keyof EnvStateMetadata)[];

const tellMetadata = (metadata: EnvStateMetadata): Partial<EnvStateMetadata> =>
  Object.fromEntries(
    FIELDS.filter(field => METADATA_FOR_MODEL[field](metadata[field])).map(field => [field, metadata[field]]),
  );

/** A script that brought nothing back is easily run again and again, so the model is told what that means. */
export function buildRunJsResultPayload({ error, jsResult }: EnvStateMetadata): RunJsResultPayload {
  if (error) return { runJsResultStatus: 'error' };
  if (!jsResult) {
    return {
      runJsResultStatus: 'empty',
      runJsResultNote:
        'run_js completed without a result payload. Do not retry the same extraction target; use the page state or choose a materially different query.',
    };
  }
  if (jsResult.value === 'undefined') {
    return {
      runJsResultStatus: 'undefined_return',
      runJsResult: jsResult,
      runJsResultNote:
        'run_js returned undefined. Do not blindly retry the same extraction target; only run a materially different script with an explicit return if the page state changed.',
    };
  }
  return { runJsResultStatus: 'success', runJsResult: jsResult };
}

function isBlindCanvasAction(
  actionName: string,
  args: Record<string, unknown>,
  { canvasDominant }: EnvState,
): boolean {
  const isAimedByPoint = CANVAS_COORDINATE_ACTIONS.has(actionName) && !args.ref && !args.label;
  return canvasDominant === true && isAimedByPoint && canvasStrategyEnabled();
}
