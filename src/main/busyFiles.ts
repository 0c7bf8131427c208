const PATIENCE_MS = 2000;
const PAUSE_MS = 50;

/** The last one is a folder's: what was deleted in it stays until its last reader has gone. */
const IN_USE = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'];

/**
 * For steps that replace or delete a file. Windows refuses them while anybody reads it, and virus scanners read every
 * new file for a moment. Elsewhere readers are in nobody's way, and the same failures are final.
 */
export async function whenFree<R>(step: () => Promise<R>, platform: string = process.platform): Promise<R> {
  const end = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      return await step();
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (platform !== 'win32' || !IN_USE.includes(code) || Date.now() >= end) throw error;
    }
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS));
  }
}
