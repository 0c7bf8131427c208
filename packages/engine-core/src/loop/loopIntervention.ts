// What happens when the loop detector finds that an agent goes in circles.
import type { LoopForceBlock } from '../contracts/guards.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { buildLoopBlockBubbleText, consultLoopBreaker, MECHANISM_LABEL } from '../supervision/loopBreaker.ts';
import { postStopMessage } from '../supervision/stopMessage.ts';
import type { LoopEnd, LoopRun } from './loopRun.ts';
import { salvageSitemap } from './runJsSalvage.ts';

export interface LoopIntervention {
  /** Stands beside the call's result, for the agent to read before it does anything else. */
  warning?: string;
  end?: LoopEnd;
}

export async function interveneInLoop(
  run: LoopRun,
  call: ToolCall,
  result: ToolCallResult,
): Promise<LoopIntervention> {
  const { runtime, detector, iteration, options } = run;
  const status = detector.observe(call, result);
  // A run that was stopped meanwhile ends by itself.
  if (!runtime.isRunning || result.done || status.action === 'proceed') return {};
  const { action, message } = status;
  if (action === 'force_block') {
    return (await mayGoOn(run, status)) ? {} : { end: await blockLoop(run, call, result, status) };
  }
  run.reportLifecycle('loop_warning', message);
  runtime.log('warn', 'BaseRuntime', 'Loop warning', { tool: call.name, iteration, message });
  const repeatsScript = call.name === 'run_js' && status.mechanism === 'consecutive_sameaction';
  return repeatsScript && options.runJsLoopRecoveryPolicy === 'partial_sitemap_salvage'
    ? { end: await salvageSitemap(run, call, result, message) }
    : { warning: message };
}

async function mayGoOn(run: LoopRun, stop: LoopForceBlock): Promise<boolean> {
  const { runtime, iteration } = run;
  const { mechanism } = stop;
  const { extend } = await consultLoopBreaker(runtime, run.detector, stop, run.judgeContext);
  if (!runtime.isRunning) return true;
  const msg = 'loop_vision: proceeding past force-block (extension granted)';
  if (extend) runtime.log('info', 'BaseRuntime', msg, { mechanism, iteration });
  return extend;
}

async function blockLoop(
  run: LoopRun,
  { name }: ToolCall,
  { response, parts }: ToolCallResult,
  { mechanism, message }: LoopForceBlock,
): Promise<LoopEnd> {
  const { runtime, iteration, stepIndex } = run;
  const { session } = run.options;
  run.reportLifecycle('loop_block', message);
  runtime.log('warn', 'BaseRuntime', 'Force-blocking loop', { tool: name, iteration, message });
  runtime.onLoopForceBlock(session, message, iteration);
  await runtime.recordLoopBlockIssue(session, message, stepIndex);
  const text = buildLoopBlockBubbleText({
    mechanism,
    actionCount: runtime.loopGuards.supervisorActionLog.length,
    judge: runtime.loopGuards._lastLoopBreakerConsult,
  });
  await postStopMessage(runtime, text, {
    attempted: `Last of all "${name}" (${MECHANISM_LABEL[mechanism]})`,
    obstacle: message,
    question:
      'The run stopped because it was no longer making visible progress. Adjust the target or steps and reply to continue.',
  });
  run.endBlocked('loop', message);
  // The next turn goes on from here, and its model has to know what this call did and why it was the last.
  return { answer: { name, response: { ...response, loopWarning: message }, parts } };
}
