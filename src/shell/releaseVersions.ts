const PRE_RELEASE_CHANNELS = ['preview', 'beta', 'alpha'] as const;

export type ReleaseChannel = 'latest' | (typeof PRE_RELEASE_CHANNELS)[number];

/** A copy stays on the channel that it came from: its version tells. */
export function detectChannel(version: string): ReleaseChannel {
  return PRE_RELEASE_CHANNELS.find(channel => version.includes(`-${channel}`)) ?? 'latest';
}

export function isPreRelease(version: string): boolean {
  return version.includes('-');
}

export function isNewer(version: string, than: string): boolean {
  const { compare } = new Intl.Collator('en', { numeric: true });
  const order = compare(withoutSuffix(version), withoutSuffix(than));
  if (order !== 0) return order > 0;
  // A release comes after all of its pre-releases.
  if (!isPreRelease(version) || !isPreRelease(than)) return !isPreRelease(version) && isPreRelease(than);
  return compare(version, than) > 0;
}

function withoutSuffix(version: string): string {
  return version.split('-', 1)[0]!;
}
