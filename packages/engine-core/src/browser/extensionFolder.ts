// Where an extension lies, for those who load it and those who tell of it. An entry of its own: it must not load the driver.
import { access, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** "1.10.2_0": so browsers name the folder of each version that they install. */
const VERSION = /^\d+(?:\.\d+)*_\d+$/;

/** Browsers keep their extensions current by themselves: a folder that was chosen last week is gone by now, and a newer one lies beside it. */
export async function extensionFolder(chosen: string): Promise<string> {
  if (!VERSION.test(basename(chosen)) || (await hasManifest(chosen))) return chosen;
  const versions = (await readdir(dirname(chosen)).catch(() => [])).filter(name => VERSION.test(name));
  const newest = versions.sort(new Intl.Collator('en', { numeric: true }).compare).at(-1);
  return newest ? join(dirname(chosen), newest) : chosen;
}

const hasManifest = (folder: string): Promise<boolean> =>
  access(join(folder, 'manifest.json')).then(
    () => true,
    () => false,
  );
