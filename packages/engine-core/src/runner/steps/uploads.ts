// A step that uploads the plan's files does so by itself: the model cannot use a file dialog.
import { actionsOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../../contracts/loop.ts';
import { looksLikeAttachControl } from '../../plans/planFileAssets.ts';
import { textOf } from '../../reading/words.ts';
import { recordLook } from '../evidence/observations.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { recordClick } from './clicks.ts';
import { noteQuietError } from './currentStep.ts';
import { fileNameOf } from './deeds.ts';
import { hasSentFiles } from './sentFiles.ts';

interface Upload {
  /** A click has led nowhere, so the next look or click uploads in its place. */
  isArmed: boolean;
  failures: number;
  /** After a failure, the model may do whatever makes the input appear. */
  mayAct: boolean;
}

const uploadOf = ownNotes<Upload>(() => ({ isArmed: false, failures: 0, mayAct: false }));

const MOST_FAILURES = 2;
const PICTURES = actionsOf('look');
const REPLACEABLE: ReadonlySet<string> = new Set(['click_at', ...actionsOf('look', 'wait', 'check')]);

const reachedInput = ({ elementType }: ToolResponse): boolean => elementType === 'file';

export async function uploadPlannedFiles(
  run: PlanRun,
  call: ToolCall,
  context: ToolCallContext,
): Promise<ToolCallResult | undefined> {
  const { currentStep: step, runtime } = run;
  if (!step?.uploads.length || hasSentFiles(run, step) || !mayReplace(step, call)) return undefined;
  const upload = uploadOf(step);
  const isAttachControl = call.name === 'click_at' && looksLikeAttachControl(call.args.label);
  if (!isAttachControl && !upload.isArmed) return undefined;

  const filePaths = [...step.uploads];
  const names = filePaths.map(fileNameOf).join(', ');
  const trigger = isAttachControl ? 'attach_label' : 'backstop';
  const { failures } = upload;
  const details = { stepIndex: step.index, filePaths, trigger, viaAction: call.name, failures };
  runtime.log('info', 'RunnerRuntime', 'deterministic_upload', details);
  const intent = textOf(call.args.intent).trim() || `Uploading ${names}`;
  const action = { name: 'upload_file', args: { filePaths, clearStaleMarker: true, intent } };
  const result = await runtime.actionPaths.executeAction(action, context);
  const { response } = result;
  upload.isArmed = false;
  if (reachedInput(response) && !response.error) {
    response.note = `The upload control fronts a hidden file input that opens no dialog, so Zorvanta attached what this step uploads directly (${names}). Do NOT click the upload area again — verify the attachment appears, then continue.`;
  } else {
    upload.failures += 1;
    upload.mayAct = true;
    response.instruction = `Nothing was attached. Make the file input appear, then go on. If it takes only one file at a time, call upload_file for each of: ${filePaths.join(', ')}`;
    const failed = { stepIndex: step.index, failures: upload.failures };
    runtime.log('info', 'RunnerRuntime', 'deterministic_upload:disarmed', failed);
  }
  noteQuietError(run, action, context, result);
  recordLook(run, action, context, result);
  recordClick(run, action, context, result);
  return result;
}

function mayReplace(step: StepFacts, { name }: ToolCall): boolean {
  const upload = uploadOf(step);
  if (!REPLACEABLE.has(name) || upload.failures >= MOST_FAILURES) return false;
  if (PICTURES.has(name) && upload.failures > 0) return false;
  const isFree = !upload.mayAct;
  upload.mayAct = false;
  return isFree;
}

export function armUpload(
  run: PlanRun,
  { name }: ToolCall,
  _context: ToolCallContext,
  { response, effectObserved }: ToolCallResult,
): void {
  const { currentStep: step } = run;
  // Twice the same file would be another test.
  if (name !== 'click_at' || !step?.uploads.length || hasSentFiles(run, step)) return;
  // A click that changed the page was one on the way, such as on a tab: the page's file input may be another one yet.
  uploadOf(step).isArmed = !effectObserved && !reachedInput(response);
}
