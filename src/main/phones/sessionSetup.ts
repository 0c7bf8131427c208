import { setTimeout as pause } from 'node:timers/promises';
import type { MobileSessionConfig } from '@zorvanta/engine-core';
import { PhoneUnreachableError } from './adb.ts';
import type { Phones } from './phones.ts';

/** What the ways to make a phone ready have in common. What only hinders becomes a warning, which the agent reads. */
export abstract class SessionSetup {
  readonly warnings: string[] = [];
  protected readonly phones: Phones;
  protected readonly sessionId: string;
  protected readonly config: MobileSessionConfig;
  protected readonly signal: AbortSignal | undefined;

  constructor(phones: Phones, sessionId: string, config: MobileSessionConfig, signal?: AbortSignal) {
    this.phones = phones;
    this.sessionId = sessionId;
    this.config = config;
    this.signal = signal;
  }

  /** Tells whether the app begins anew. */
  abstract run(): Promise<boolean>;

  protected async call(tool: string, args: Record<string, unknown>): Promise<void> {
    const { content, isError } = await this.phones.agents.callTool(this.sessionId, tool, args, this.signal);
    if (isError) throw new Error(content.find(item => item.type === 'text')?.text);
  }

  protected async wait(seconds: number): Promise<void> {
    if (seconds > 0) await pause(seconds * 1000, undefined, { signal: this.signal });
  }

  protected async isInFront(app: string, ask: () => Promise<string>): Promise<boolean> {
    let inFront: string | undefined;
    // Where it cannot be told, launching the app does no harm.
    await this.attempt(
      async () => {
        inFront = await ask();
      },
      () => {},
    );
    if (inFront !== app) return false;
    console.log(`[mobile-session] App ${app} already in foreground, skipping launch`);
    return true;
  }

  /** Otherwise the version from before would be tested, and judged in the place of this one. */
  protected async install(work: () => Promise<void>): Promise<void> {
    await this.attempt(work, message => {
      throw new Error(`The app could not be installed, and the phone is as it was. ${message}`);
    });
  }

  /** Without its app, a phone shows an agent nothing but its home screen, which would be taken for the app's fault. */
  protected async open(app: string, launch: () => Promise<void>): Promise<void> {
    await this.attempt(launch, message => {
      const advice = 'Install it, or correct the app identifier in the project settings.';
      throw new Error(`The app "${app}" does not open on this phone. ${advice} (${message})`);
    });
  }

  /** What a lost phone could not do says nothing of the step. */
  protected async attempt(
    step: () => Promise<void>,
    onFailure: (message: string) => void | Promise<void>,
  ): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.signal?.throwIfAborted();
      if (error instanceof PhoneUnreachableError) throw error;
      await onFailure(error instanceof Error ? error.message : String(error));
    }
  }
}
