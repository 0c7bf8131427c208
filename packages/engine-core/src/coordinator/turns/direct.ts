import type { ChatSession } from '@zorvanta/shared-types';
import { emitFocusedFindings, generateFocusedTaskTitle } from '../checkpoints/focusedFindings.ts';
import { type SpawnArgs, spawn } from '../children/spawn.ts';
import { askAside } from '../conversation/askAside.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { readCapabilities } from '../intent/areaIntent.ts';
import {
  DIRECT_TASK_AREA_INTENT_SYSTEM,
  directTaskMessage,
  parseDirectTaskSpawnOptions,
} from '../intent/directTaskOptions.ts';
import { completeControls } from '../intent/intentRepair.ts';

/** One focused task for one Explorer, in the user's own words and without the model's loop. */
export async function startDirectTaskTurn(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  text: string,
): Promise<void> {
  const { turn } = runtime;
  const [label, options] = await Promise.all([
    generateFocusedTaskTitle(runtime, text),
    resolveDirectTaskSpawnOptions(runtime, session, text),
  ]);
  turn.signal.throwIfAborted();
  const args: SpawnArgs = { ...options, type: 'explorer', label, prompt: text };
  const outcome = await spawn(runtime, { session, args });
  if (outcome.kind === 'refused') return emitCoordinatorMessage(runtime, session, outcome.reason);
  // Whoever stopped it knows, and a question to the user stands in the chat.
  if (turn.signal.aborted || turn.isPaused) return;
  await emitFocusedFindings(runtime, session, { title: label, text }, outcome.child);
}

/** How the agent has to approach the task. Without an answer the user's wording alone has to tell. */
async function resolveDirectTaskSpawnOptions(
  runtime: CoordinatorRuntime,
  { config }: ChatSession,
  taskText: string,
): Promise<Partial<SpawnArgs>> {
  const { initialUrl } = config;
  const availableCapabilities = readCapabilities(config.availableCapabilities);
  const answer = await askAside(runtime, 'Reading how to approach a direct task', {
    system: DIRECT_TASK_AREA_INTENT_SYSTEM,
    prompt: directTaskMessage(taskText, { initialUrl, availableCapabilities }),
    // Room for models that cannot help thinking first.
    maxOutputTokens: 1000,
    timeoutMs: 8000,
    maxRetries: 1,
  });
  const { controls, allowAuthStateMutation } = parseDirectTaskSpawnOptions(answer);
  return {
    ...completeControls(runtime, 'direct task', controls, { taskText }),
    ...(allowAuthStateMutation && { allowAuthStateMutation }),
  };
}
