/**
 * Types for the module that finds the browser; `findChromium` may return undefined, which
 * `startChromium` answers with the text of `missingChromium`.
 */
type Environment = Record<string, string | undefined>;

export function findChromium(environment?: Environment, platform?: string): string | undefined;
export function borrowsBrowser(environment?: Environment, platform?: string): boolean;
export function needsPackagedBrowser(settings?: string, isRoot?: boolean): boolean;
export function missingChromium(environment?: Environment, platform?: string): string;
