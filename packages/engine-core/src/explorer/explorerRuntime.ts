import type { AttachmentMeta, ChatSession } from '@zorvanta/shared-types';
import { notBuilt } from '@zorvanta/shared-types';
import type { ExplorerDeps, ExplorerResult } from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolSetRequest } from '../contracts/loop.ts';
import type { ClassifiedBrowserError } from '../errors/browserErrors.ts';
import type { DeviceInitError } from '../errors/deviceErrors.ts';
import type { ToolSet } from '../llm/modelClient.ts';
import { BaseRuntime } from '../runtime/baseRuntime.ts';
import { ExplorerTurn } from './types.ts';

/**
 * The agent that explores one area of the app under test. The class holds what an Explorer remembers; the
 * functions beside it take the runtime as their first argument and do the work.
 */
export class ExplorerRuntime extends BaseRuntime<ExplorerDeps> {
  turn = new ExplorerTurn();

  currentProjectId: string | null = null;
  /** Null when the project has no name to show, and then nobody is notified. */
  currentProjectName: string | null = null;
  currentSessionKind: string | null = null;
  /** All files that the user attached since this agent exists. */
  knownAttachments: AttachmentMeta[] = [];

  // How the latest failed turn failed; the lead agent decides by it whether to go on.
  lastClassifiedError: ClassifiedBrowserError | undefined;
  lastProviderRegionUnsupported = false;
  lastDeviceInitError: DeviceInitError | undefined;

  /** Explores, reports and settles `getResult`. Throws only when the turn cannot begin. */
  async sendMessage(session: ChatSession, text: string, attachments?: AttachmentMeta[]): Promise<void> {
    notBuilt('ExplorerRuntime.sendMessage');
  }
  getResult(): ExplorerResult {
    return notBuilt('ExplorerRuntime.getResult');
  }
  getToolSet(request: ToolSetRequest): ToolSet {
    return notBuilt('ExplorerRuntime.getToolSet');
  }
  async handleToolCall(call: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    return notBuilt('ExplorerRuntime.handleToolCall');
  }
}
