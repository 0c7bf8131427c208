// The agent uploads by itself: only who looks at the page knows which of its inputs a step means. What it cannot know is
// which files are meant, and that some upload areas open no dialog.
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import type { PlanRun } from '../planRun.ts';
import { hasSentFiles } from './sentFiles.ts';

export function offerFiles(
  run: PlanRun,
  { name }: ToolCall,
  _context: ToolCallContext,
  { response, observation }: ToolCallResult,
): void {
  const { currentStep: step, steps } = run;
  if (name !== 'click_at' || !step || response.error) return;
  const files = step.files.length > 0 ? step.files : steps.flatMap(each => each.files);
  if (response.elementType === 'file') {
    if (files.length > 0) response.suggestedFiles = [...new Set(files)];
  } else if (!observation?.metadata?.effectObserved && !hasSentFiles(run, step)) {
    const paths = step.uploads.join(', ');
    response.instruction = [
      response.instruction,
      `If files can be dropped here, it may open no dialog: go on with \`upload_file\` (${paths}).`,
    ]
      .filter(Boolean)
      .join(' ');
  }
}
