import type { BrowserSessionConfig } from '../../contracts/browserService.ts';

export interface SessionSettings {
  /** CSS pixels of the viewport. */
  screenWidth: number;
  screenHeight: number;
  headless: boolean;
  /** Folder of the extension under test. */
  extensionPath?: string;
}

export function settingsOf(config: Partial<BrowserSessionConfig>): SessionSettings {
  return {
    screenWidth: config.screenWidth || 1280,
    screenHeight: config.screenHeight || 720,
    headless: config.headless !== false,
    extensionPath: config.extensionPath || undefined,
  };
}
