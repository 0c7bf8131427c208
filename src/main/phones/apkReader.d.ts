/**
 * Types the two calls that read a manifest, whose package may be absent.
 */
declare module '@devicefarmer/adbkit-apkreader' {
  export default class ApkReader {
    static open(path: string): Promise<ApkReader>;
    readManifest(): Promise<{ package?: string }>;
  }
}
