// A discovery run that reads the same page by script over and over ends with what the page shows, not with nothing.
import { pageTextOf } from '../actions/actionResponse.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { extractVisibleControlsFromSnapshot } from '../trace/snapshotTexts.ts';
import { captureScreen, type LoopEnd, type LoopRun, pictureParts } from './loopRun.ts';

/**
 * Prefers a fresh capture of the page and falls back on the observation of the suppressed call.
 * The same findings go to two readers: the user gets them as a message, the model as the answer to
 * its tool call, and closingText repeats the words of the message.
 */
export async function salvageSitemap(
  run: LoopRun,
  { name }: ToolCall,
  { observation }: ToolCallResult,
  loopMessage: string,
): Promise<LoopEnd> {
  const page = run.runtime.baseDeps.computerUseService
    ? await captureScreen(run, 'Loop detection screenshot')
    : undefined;
  const pageSnapshot = pageTextOf(page);
  // If the capture brings no text, the controls are looked for in the observation, whereas the
  // answer below takes its pageSnapshot from the capture alone.
  const visibleControlGaps = extractVisibleControlsFromSnapshot(pageSnapshot || pageTextOf(observation));
  const capturedPage = page?.url || observation?.url || 'current page';
  run.reportLifecycle(
    'run_js_loop_salvage',
    `capturedPage=${capturedPage}; visibleControls=${visibleControlGaps.length}`,
  );

  const recovered = { kind: 'partial_sitemap_salvage', capturedPage, visibleControlGaps };
  const suppressed = {
    runJsResultStatus: 'suppressed_repeated_target',
    runJsResult: { value: JSON.stringify(recovered), truncated: false },
  };
  const text = salvageText(capturedPage, visibleControlGaps);
  await postModelMessage(run.runtime, {
    text,
    actionArgs: {
      status: 'partial',
      capturedPage,
      visibleControlGaps,
      recoveryReason: loopMessage,
      ...suppressed,
    },
  });
  // Set only once the message is out: if posting throws, the run is not marked as reported here.
  run.reported = true;
  const parts = pictureParts(run, page?.screenshot);
  // The user's message has the status partial, but the model gets an error, together with the
  // instruction to finish rather than to try again.
  return {
    answer: {
      name,
      response: {
        url: capturedPage,
        status: 'error',
        errorClass: 'RepeatedRunJsSuppressed',
        error: loopMessage,
        ...suppressed,
        ...(pageSnapshot && { pageSnapshot }),
        recovery: {
          ...recovered,
          instruction:
            'Do not retry the same run_js extraction. Finish with the captured page as partial discovery coverage and list the visible controls as unverified navigation gaps.',
        },
      },
      ...(parts.length > 0 && { parts }),
    },
    closingText: text,
  };
}

function salvageText(capturedPage: string, controls: string[]): string {
  // Two controls Cart and Login become "Cart, Login". An empty list gets words of its own, so that
  // the sentence does not end in nothing.
  const gaps =
    controls.length > 0
      ? controls.join(', ')
      : 'no labeled actionable controls were available in the captured snapshot';
  return [
    'Partial sitemap recovered before repeated JavaScript extraction was suppressed.',
    `Captured page: ${capturedPage}.`,
    `Visible controls left as navigation gaps: ${gaps}.`,
    'The repeated run_js extraction target was suppressed after a loop warning, so this result preserves the captured page instead of retrying until a hard loop block.',
  ].join('\n');
}
