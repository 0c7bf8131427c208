import { stat } from 'node:fs/promises';

/** An Android package or an iOS bundle. Anything else could be read as an option, or as a command by a phone's shell. */
export function requireAppName(name: unknown): string {
  if (typeof name === 'string' && /^[A-Za-z0-9][\w.-]*$/.test(name)) return name;
  throw new Error(`This is no name of an app: ${JSON.stringify(name)}`);
}

/** Fails with the reason when the file is no usable APK. */
export async function validateApkPath(path: unknown): Promise<void> {
  if (typeof path !== 'string' || !path) throw new Error('APK path is required');
  if (!path.toLowerCase().endsWith('.apk')) throw new Error('File must have .apk extension');
  const file = await stat(path).catch(() => undefined);
  if (!file) throw new Error('APK file not found');
  if (!file.isFile()) throw new Error('Path is not a file');
}

export async function getApkPackageName(path: string): Promise<string> {
  const { default: ApkReader } = await import('@devicefarmer/adbkit-apkreader');
  const manifest = await (await ApkReader.open(path)).readManifest();
  if (!manifest.package) throw new Error('Could not extract package name from APK');
  return manifest.package;
}
