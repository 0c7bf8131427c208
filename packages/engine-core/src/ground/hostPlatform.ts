export interface PlatformInfo {
  osName: 'macOS' | 'Windows' | 'Linux';
  /** Held while clicking, it takes further options of a list, or opens a link in a new tab. Shortcuts begin with it too. */
  multiSelectModifier: 'Meta' | 'Control';
}

/** Takes the name that Node gives a system; without one it tells of the machine that the agents run on. */
export function getPlatformInfo(platform: string | undefined = hostPlatform()): PlatformInfo {
  if (platform === 'darwin') return { osName: 'macOS', multiSelectModifier: 'Meta' };
  return { osName: platform === 'win32' ? 'Windows' : 'Linux', multiSelectModifier: 'Control' };
}

/** In a page only the browser knows it, under names of its own. */
function hostPlatform(): string | undefined {
  const { process, navigator } = globalThis as {
    process?: { platform?: string };
    navigator?: { platform?: string };
  };
  if (process?.platform) return process.platform;
  if (navigator?.platform?.startsWith('Mac')) return 'darwin';
  return navigator?.platform?.startsWith('Win') ? 'win32' : undefined;
}
