// What happens when the loop detector finds that an agent goes in circles.
import type { LoopForceBlock } from '../contracts/guards.ts';
import type { ToolCall, ToolCallAnswer, ToolCallResult } from '../contracts/loop.ts';
import { buildLoopBlockBubbleText, MECHANISM_LABEL } from '../supervision/loopBreaker.ts';
import { postStopMessage } from '../supervision/stopMessage.ts';
import { isDisabledClickTargetResult } from './loopEvidence.ts';
import { captureScreen, type LoopRun, pictureParts, type RequestedCall } from './loopRun.ts';
import { salvageSitemap } from './runJsSalvage.ts';

/** Takes the place of a tool call's own result. */
export interface LoopIntervention {
  answer: ToolCallAnswer;
  endsLoop: boolean;
  closingText?: string;
}

/** Nothing when the agent may go on. */
export async function interveneInLoop(
  run: LoopRun,
  call: RequestedCall,
  result: ToolCallResult,
): Promise<LoopIntervention | undefined> {
  const { host, detector, iteration, options } = run;
  // A run that was stopped meanwhile ends by itself, with its last result as it is.
  if (!host.isRunning || result.isMetaTool || isDisabledClickTargetResult(result)) return undefined;
  const status = detector.check(call.name, call.args, iteration, true);
  if (status.action === 'proceed') return undefined;
  if (status.action === 'force_block') {
    return (await mayGoOn(run, status, result)) ? undefined : blockLoop(run, call, status);
  }

  // The agent is told already that its call was broken, which helps it more than a picture of the app.
  if (call.malformedInput !== undefined) return undefined;

  run.reportLifecycle('loop_warning', status.message);
  host.log('warn', 'BaseRuntime', 'Loop warning', { tool: call.name, iteration, message: status.message });
  return call.name === 'run_js' && options.runJsLoopRecoveryPolicy === 'partial_sitemap_salvage'
    ? salvageSitemap(run, call, result, status.message)
    : warnAgent(run, call, status.message);
}

async function mayGoOn(
  run: LoopRun,
  stop: LoopForceBlock,
  { screenshotBase64 }: ToolCallResult,
): Promise<boolean> {
  const { host, iteration, judgeContext } = run;
  // What this very action led to may be the progress that the judge looks for.
  const lastScreenshot = screenshotBase64 ?? judgeContext.lastScreenshot;
  const { extend } = await host.consultLoopBreaker(run.detector, stop, { ...judgeContext, lastScreenshot });
  if (!host.isRunning) return true;
  if (extend) {
    host.log('info', 'BaseRuntime', 'loop_vision: proceeding past force-block (extension granted)', {
      mechanism: stop.mechanism,
      iteration,
    });
  }
  return extend;
}

async function blockLoop(
  run: LoopRun,
  { name }: ToolCall,
  { mechanism, message }: LoopForceBlock,
): Promise<LoopIntervention> {
  const { host, iteration, stepIndex } = run;
  const { session } = run.options;
  run.reportLifecycle('loop_block', message);
  host.log('warn', 'BaseRuntime', 'Force-blocking loop', { tool: name, iteration, message });
  host.onLoopForceBlock(session, message, iteration);
  await host.recordLoopBlockIssue(session, message, stepIndex);
  const text = buildLoopBlockBubbleText({
    mechanism,
    actionCount: host.supervisorActionLog.length,
    judge: host.loopGuards._lastLoopBreakerConsult,
  });
  await postStopMessage(host, text, {
    attempted: `Repeated "${name}" on the same target (${MECHANISM_LABEL[mechanism]})`,
    obstacle: message,
    question:
      'The run stopped because it was no longer making visible progress. Adjust the target or steps and reply to continue.',
  });
  run.endBlocked('loop', message);
  return {
    answer: { name: 'exploration_blocked', response: { status: 'awaiting_user_guidance' } },
    endsLoop: true,
  };
}

/** The model reads the warning in place of the result, beside the page as it is now. */
async function warnAgent(run: LoopRun, { name }: ToolCall, error: string): Promise<LoopIntervention> {
  const { screenshot, url } = await captureScreen(run, 'Loop detection screenshot');
  const parts = pictureParts(run, screenshot);
  return {
    answer: {
      name,
      response: { url, status: 'error', metadata: { error } },
      ...(parts.length > 0 && { parts }),
    },
    endsLoop: false,
  };
}
