type Environment = Record<string, string | undefined>;

export function findChromium(environment?: Environment): string | undefined;
export function missingChromium(environment?: Environment): string;
