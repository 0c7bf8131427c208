// Loads the bundler. It is a program without a signature, and some systems refuse those.

const SMART_APP_CONTROL =
  "Windows blocks it while Smart App Control is on, because it carries no signature. To start Zorvanta, switch that off under Windows Security > App & browser control > Smart App Control settings. Some versions of Windows cannot switch it on again without being installed anew. On a company's machine, ask those who look after it.";

/** Its words are for the user. The bundler's own advice is meant for those who develop with it. */
export class BlockedBundlerError extends Error {
  override name = 'BlockedBundlerError';

  constructor(cause: unknown, platform: string = process.platform) {
    const words = [
      'Zorvanta cannot build its page, because this system does not load a program that it needs for that:',
      ...reasonsOf(cause),
      ...(platform === 'win32' ? [SMART_APP_CONTROL] : []),
      'If nothing else helps, delete the folder node_modules, then run the same command again.',
    ];
    super(words.join('\n'), { cause });
  }
}

/** The bundler looks in several places. That most of them are empty is as it should be. */
function reasonsOf(error: unknown): string[] {
  const chain: string[] = [];
  for (let each = error; each instanceof Error; each = each.cause) chain.push(each.message.trim());
  const refusals = chain.slice(1).filter(message => !message.startsWith('Cannot find module'));
  return refusals.length ? refusals : chain.slice(-1);
}

export async function loadBundler(): Promise<typeof import('vite')> {
  try {
    // Only now: it would slow down every start that has nothing to build.
    return await import('vite');
  } catch (error) {
    throw new BlockedBundlerError(error);
  }
}
