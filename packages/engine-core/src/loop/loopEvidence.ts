import { pageTextOf } from '../actions/actionResponse.ts';
import { actionsOf, INPUTS } from '../contracts/actionKinds.ts';
import type { PageChange, PageEvents } from '../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction, ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { closedAppIn, LOST_MEANWHILE, lossIn } from '../errors/lostPage.ts';
import { firstChanges } from '../evidence/claims/changes.ts';
import { pageKey } from '../reading/urls.ts';
import { textOf } from '../reading/words.ts';
import { VERIFICATION_WAIT_TOOLS } from '../tools/browserTools.ts';
import { retainEvidencePageSnapshot } from '../trace/snapshotTexts.ts';
import { containsTransientDomAnnotation } from '../trace/transientAnnotations.ts';

export const EVIDENCE_BUFFER_SIZE = 10;
export const CLICK_TARGET_BUFFER_SIZE = 12;
export const MOST_ACTIONS_OF_RUN = 200;
const MOST_ACTIONS_OF_ISSUE = 30;
const MOST_CHANGES = 40;

/** After these a change of the page is their doing, until the next one. */
const DEEDS = actionsOf(
  ...INPUTS,
  ...(['hover', 'script', 'navigate', 'tab', 'resize', 'swipe', 'launch', 'install'] as const),
);

/** What the latest actions of a loop showed. Issues cite it, and loop blocks are explained with it. */
export class LoopEvidence {
  recentActionsForEvidence: EvidenceAction[] = [];
  recentClickTargets: ClickRecord[] = [];
  /** For claims about something that the agent did a while ago. */
  actionsOfRun: EvidenceAction[] = [];
  /** What servers have answered by the time of the runtime's own looks. The browser tells it only once. */
  lateWrites: NonNullable<PageEvents['recentWrites']> = [];
  /** What the steps of the run have used was called, by each step's message. */
  readonly namesUsed = new Map<string, readonly string[]>();
  /** Of the view, where the agent has changed it. */
  width: number | undefined;
  #lastPicture: string | undefined;

  reset(): void {
    this.namesUsed.clear();
    this.recentActionsForEvidence = [];
    this.recentClickTargets = [];
    this.actionsOfRun = [];
    this.lateWrites = [];
    this.width = undefined;
    this.#lastPicture = undefined;
  }

  record(call: ToolCall, result: ToolCallResult): void {
    const click = clickRecordOf(call, result);
    if (click) this.recentClickTargets = [...this.recentClickTargets, click].slice(-CLICK_TARGET_BUFFER_SIZE);
    if (!DEEDS.has(call.name)) this.noteLateChanges(result.observation?.changes);
    // Only its looks may be other than before.
    const deed = DEEDS.has(call.name) ? undefined : this.#lastDeed();
    if (deed && result.observation?.metadata?.effectObserved) deed.effectObserved = true;
    const { clickTarget, typedIntoField, note, error } = result.response;
    if (call.name === 'switch_layout' && !error) this.width = Number(call.args.width);
    const names = [
      clickTarget?.accessibleName,
      clickTarget?.text,
      clickTarget?.retargetedTo?.text,
      typedIntoField,
    ]
      .map(textOf)
      .filter(Boolean);
    if (result.message && names.length > 0) this.namesUsed.set(result.message.id, names);
    const isOwnLoss = error === LOST_MEANWHILE;
    if (!isOwnLoss) this.noteLoss(note);
    this.#keep(evidenceOf(call, result));
    if (isOwnLoss) this.noteLoss(note);
    this.#lastPicture = result.observation?.screenshot || this.#lastPicture;
  }

  #keep(action: EvidenceAction | undefined): void {
    if (!action) return;
    this.recentActionsForEvidence = [...this.recentActionsForEvidence, action].slice(-EVIDENCE_BUFFER_SIZE);
    this.actionsOfRun = [...this.actionsOfRun, action].slice(-MOST_ACTIONS_OF_RUN);
  }

  /** An answer that somebody had to wait for is an answer to what was done before. */
  noteLateChanges(changes: readonly PageChange[] = []): void {
    const deed = this.#lastDeed();
    if (deed) deed.changes = firstChanges([...deed.changes!, ...changes], MOST_CHANGES);
  }

  /** `note` is what the browser says of a page that has not survived the latest deed. */
  noteLoss(note: unknown): void {
    const told = lossIn(note);
    const deed = told && this.#lastDeed();
    if (deed) deed.loss = { told, pictureBefore: this.#lastPicture };
  }

  /** The page as it was before the latest deed put an end to it; what loads again shows nothing of that. */
  get pictureBeforeLoss(): string | undefined {
    return this.#lastDeed()?.loss?.pictureBefore;
  }

  #lastDeed(): EvidenceAction | undefined {
    return this.actionsOfRun.findLast(action => action.changes);
  }

  /** What an issue on this screen rests on: all since it was opened. */
  actionsOnScreen(address: string | undefined): EvidenceAction[] {
    const screen = pageKey(address ?? '');
    const isElsewhere = ({ url }: EvidenceAction) => url !== undefined && pageKey(url) !== screen;
    const since = this.actionsOfRun.slice(this.actionsOfRun.findLastIndex(isElsewhere) + 1);
    const actions = screen && since.length > 0 ? since : this.recentActionsForEvidence;
    return actions.slice(-MOST_ACTIONS_OF_ISSUE).map(action => ({ ...action }));
  }

  recentActionsSnapshot(): EvidenceAction[] {
    return this.recentActionsForEvidence.map(action => ({ ...action }));
  }

  recentClickTargetsSnapshot(): ClickRecord[] {
    return this.recentClickTargets.map(click => ({ ...click }));
  }

  /** The agent seems stuck because the page does not keep what it types. */
  recentLoopDrivenByNonCommittedWrites(): boolean {
    return this.recentActionsForEvidence.slice(-6).filter(action => action.valueMismatch).length >= 2;
  }
}

function clickRecordOf(
  { name }: ToolCall,
  { response, observation }: ToolCallResult,
): ClickRecord | undefined {
  const { clickTarget, events, url } = response;
  if (!clickTarget) return undefined;
  const committedWrite = events?.recentWrites?.some(({ status }) => status > 0 && status < 400);
  return {
    toolName: name,
    url,
    clickTarget,
    ...(observation?.metadata?.noObservedEffect && { noObservedEffect: true }),
    ...(observation?.canvasDominant && { canvasDominant: true }),
    ...(committedWrite && { committedWrite }),
  };
}

function evidenceOf(
  { name, args }: ToolCall,
  { response, observation, message, awaitedText }: ToolCallResult,
): EvidenceAction | undefined {
  const { url, status, error, errorClass, clickTarget, events, note } = response;
  const { changes = [], metadata } = observation ?? {};
  const isWait = VERIFICATION_WAIT_TOOLS.has(name);
  const pageText = pageTextOf(observation);
  const pageSnapshot = retainEvidencePageSnapshot(
    pageText,
    isWait || containsTransientDomAnnotation(pageText),
  );
  const valueMismatch = response.valueMismatch === true;
  const isDeed = DEEDS.has(name);
  // While a model thinks, an app may close, which the next look finds out.
  const told = typeof note === 'string' && !lossIn(note) && (isDeed || closedAppIn(note)) ? note : undefined;
  const isKept =
    isDeed || isWait || events || pageSnapshot || told || status === 'error' || error || valueMismatch;
  if (!isKept) return undefined;
  const awaited = awaitedText ?? textOf(args.textContent ?? args.text);
  const shownArgs = message?.actionArgs ?? {};
  const { intent } = shownArgs;
  const label = textOf(response.typedIntoField) || textOf(args.label);
  const typed = textOf(shownArgs.text) || textOf(shownArgs.value);
  const credential = textOf(args.credentialName);
  const requestedUrl = textOf(shownArgs.url);
  // A phone has buttons in their place.
  const keys = args.keys ?? args.button;
  return {
    timestamp: Date.now(),
    toolName: name,
    intent: typeof intent === 'string' ? intent : undefined,
    url,
    status,
    error,
    errorClass,
    ...(valueMismatch && { valueMismatch }),
    ...(pageSnapshot && { pageSnapshot }),
    ...(isWait && awaited && { verificationTarget: awaited }),
    ...(clickTarget && { clickTarget }),
    ...(events && { events }),
    ...(told && { note: told }),
    ...(label && { label }),
    ...(isDeed && typed && { typed }),
    ...(isDeed && credential && { credential }),
    ...(isDeed && requestedUrl && { requestedUrl }),
    ...(args.pressEnter === true && { pressedEnter: true }),
    ...(keys !== undefined && { keys: [keys].flat().map(textOf) }),
    ...(Array.isArray(args.modifiers) && args.modifiers.length > 0 && { heldKeys: args.modifiers }),
    ...(isDeed && { changes }),
    ...(metadata?.effectObserved !== undefined && { effectObserved: metadata.effectObserved }),
  };
}
