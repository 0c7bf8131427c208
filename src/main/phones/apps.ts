import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { runTool } from './runTool.ts';

/** An Android package or an iOS bundle. Anything else could be read as an option, or as a command by a phone's shell. */
export function requireAppName(name: unknown): string {
  if (typeof name === 'string' && /^[A-Za-z0-9][\w.-]*$/.test(name)) return name;
  throw new Error(`This is no name of an app: ${JSON.stringify(name)}`);
}

/** Fails with the reason when no phone could install the file. The app of a simulator is a folder. */
export async function validateAppFile(path: unknown): Promise<void> {
  if (typeof path !== 'string' || !path) throw new Error('APK path is required');
  if (/\.app[\\/]?$/i.test(path)) {
    const contents = await stat(join(path, 'Info.plist')).catch(() => undefined);
    if (!contents) throw new Error('There is no app at this place: an ".app" folder holds an "Info.plist"');
    return;
  }
  if (!path.toLowerCase().endsWith('.apk')) throw new Error('File must have .apk extension');
  const file = await stat(path).catch(() => undefined);
  if (!file) throw new Error('APK file not found');
  if (!file.isFile()) throw new Error('Path is not a file');
  await getApkPackageName(path);
}

/** What another app's file brings stands beside the app under test, whose old build would be judged for it. */
export async function requireFileOf(app: string, path: string): Promise<void> {
  const held = await (path.toLowerCase().endsWith('.apk') ? getApkPackageName(path) : getBundleId(path));
  if (held === app) return;
  throw new Error(
    `"${basename(path)}" holds the app ${held}, and not ${app}. Choose another file or another app identifier in the project settings.`,
  );
}

/** Of a simulator's app. Those run on Macs alone, and a tool of theirs reads the list in whatever form it is. */
async function getBundleId(path: string): Promise<string> {
  const question = ['-extract', 'CFBundleIdentifier', 'xml1', '-o', '-', join(path, 'Info.plist')];
  const { stdout } = await runTool('plutil', question, { limitMs: 5000 });
  const [, name] = /<string>([^<]+)<\/string>/.exec(String(stdout)) ?? [];
  if (!name) throw new Error(`"${path}" does not tell the name of its app`);
  return name;
}

export async function getApkPackageName(path: string): Promise<string> {
  const { default: ApkReader } = await import('@devicefarmer/adbkit-apkreader');
  const manifest = await ApkReader.open(path)
    .then(reader => reader.readManifest())
    .catch((cause: unknown) => {
      // The reader only speaks of the parts of an archive.
      throw new Error('This file is no Android app, or it was cut off. Build or download it again.', {
        cause,
      });
    });
  if (!manifest.package) throw new Error('Could not extract package name from APK');
  return manifest.package;
}
