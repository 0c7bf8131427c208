import type { ClickRecord, EvidenceAction, ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { VERIFICATION_WAIT_TOOLS, WAIT_TOOLS } from '../tools/browserTools.ts';
import { retainEvidencePageSnapshot } from '../trace/snapshotPruning.ts';
import { containsTransientDomAnnotation } from '../trace/transientAnnotations.ts';

export const EVIDENCE_BUFFER_SIZE = 10;
export const CLICK_TARGET_BUFFER_SIZE = 12;
const MOST_NEW_TEXTS = 5;

/** What the latest actions of a loop showed. Issues cite it, and loop blocks are explained with it. */
export class LoopEvidence {
  recentActionsForEvidence: EvidenceAction[] = [];
  recentClickTargets: ClickRecord[] = [];

  reset(): void {
    this.recentActionsForEvidence = [];
    this.recentClickTargets = [];
  }

  /** `canvasDominant` is about the page after the action. */
  record(call: ToolCall, result: ToolCallResult, canvasDominant: boolean): void {
    const click = clickRecordOf(call, result, canvasDominant);
    if (click) this.recentClickTargets = [...this.recentClickTargets, click].slice(-CLICK_TARGET_BUFFER_SIZE);
    else if (WAIT_TOOLS.has(call.name)) this.#noteLateTexts(result);
    const action = evidenceOf(call, result);
    if (action) {
      this.recentActionsForEvidence = [...this.recentActionsForEvidence, action].slice(-EVIDENCE_BUFFER_SIZE);
    }
  }

  /** An answer that the agent had to wait for is an answer to the click before. */
  #noteLateTexts({ newTexts = [] }: ToolCallResult): void {
    const click = this.recentClickTargets.at(-1);
    if (click && newTexts.length > 0) {
      click.newTexts = [...(click.newTexts ?? []), ...newTexts].slice(0, MOST_NEW_TEXTS);
    }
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

/** A click on a disabled control changes nothing by nature. */
export function isDisabledClickTargetResult({ response }: ToolCallResult): boolean {
  return response.clickTarget?.disabled === true;
}

function clickRecordOf(
  { name }: ToolCall,
  { response, noObservedEffect, newTexts = [] }: ToolCallResult,
  canvasDominant: boolean,
): ClickRecord | undefined {
  const { clickTarget, events, url } = response;
  if (!clickTarget) return undefined;
  const committedWrite = events?.recentWrites?.some(({ status }) => status > 0 && status < 400);
  return {
    toolName: name,
    url,
    clickTarget,
    ...(noObservedEffect && { noObservedEffect }),
    ...(canvasDominant && { canvasDominant }),
    ...(committedWrite && { committedWrite }),
    ...(newTexts.length > 0 && { newTexts: newTexts.slice(0, MOST_NEW_TEXTS) }),
  };
}

function evidenceOf(
  { name, args }: ToolCall,
  { response, message }: ToolCallResult,
): EvidenceAction | undefined {
  const { url, status, error, errorClass, clickTarget, events } = response;
  const isWait = VERIFICATION_WAIT_TOOLS.has(name);
  const pageSnapshot = retainEvidencePageSnapshot(
    response.pageSnapshot,
    isWait || containsTransientDomAnnotation(response.pageSnapshot),
  );
  const valueMismatch = response.valueMismatch === true;
  if (!isWait && !events && !pageSnapshot && status !== 'error' && !error && !valueMismatch) return undefined;
  // The record holds the text that was really looked for, its tokens filled in.
  const { intent, textContent: awaited = args.textContent ?? args.text } = message?.actionArgs ?? {};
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
    ...(isWait && typeof awaited === 'string' && { verificationTarget: awaited }),
    ...(clickTarget && { clickTarget }),
    ...(events && { events }),
  };
}
