import { FLAG_ROWS, type FlagReadKind, type FlagRow, type FlagSurface } from './flagRows.ts';

export type FlagName = (typeof FLAG_ROWS)[number][0];

/** The condition for changing a flag's default. */
export interface FlagGraduation {
  /** `permanent`: an operational switch whose default never changes. */
  status: 'gated' | 'parked' | 'permanent';
  /** The condition, or the reason why there is none. */
  gate: string;
  evidence?: string;
  owner?: string;
  /** ISO date. */
  review?: string;
}

export interface FlagRegistryEntry {
  key: FlagName;
  /** The environment variables that the reader consults, in this order. */
  envVars: readonly string[];
  /** Which value decides: "1" switches on, or "0" switches off. */
  polarity: '1-enables' | '0-disables';
  /** What holds when no variable decides. */
  defaultState: 'on' | 'off';
  surfaces: readonly FlagSurface[];
  /** The flag can be switched in engine sessions that run in the cloud. */
  cloudForwarded: boolean;
  read: FlagReadKind;
  gates: string;
  designDoc: string;
  /** A deprecated flag is kept for the record and read by nothing. */
  status: 'active' | 'deprecated';
  /** ISO date. */
  added: string;
  notes?: string;
  graduation?: FlagGraduation;
}

function variablesOf(key: FlagName, read: FlagReadKind, surfaces: readonly FlagSurface[]): string[] {
  const bare = `ZORVANTA_${key}`;
  const experiment = `ZORVANTA_EXPERIMENT_${key}`;
  switch (read) {
    case 'killSwitch-enabled':
    case 'killSwitch-disabled':
      return [bare, experiment];
    case 'env-const-enabled':
    case 'env-const-disabled':
    case 'is-experiment-enabled':
      return [experiment];
    case 'env-direct':
      // The web service names its variables without a prefix.
      return [surfaces.includes('engine') ? bare : key];
    case 'compile-const':
      return [];
  }
}

function polarityOf(read: FlagReadKind, defaultState: 'on' | 'off'): FlagRegistryEntry['polarity'] {
  if (read === 'env-direct') return defaultState === 'on' ? '0-disables' : '1-enables';
  return read.endsWith('-disabled') ? '0-disables' : '1-enables';
}

function expand(key: FlagName, [, read, defaultState, gates, details]: FlagRow): FlagRegistryEntry {
  const surfaces = details?.surfaces ?? ['engine'];
  const envVars = variablesOf(key, read, surfaces);
  return {
    key,
    envVars,
    polarity: polarityOf(read, defaultState),
    defaultState,
    surfaces,
    // The cloud service hands only experiment variables on to its sessions.
    cloudForwarded: envVars.some(name => name.startsWith('ZORVANTA_EXPERIMENT_')),
    read,
    gates,
    designDoc: 'packages/shared-types/src/flagRows.ts',
    status: details?.deprecated ? 'deprecated' : 'active',
    added: '2026-12-30',
  };
}

export const FLAG_REGISTRY_LIST: readonly FlagRegistryEntry[] = FLAG_ROWS.map(row => expand(row[0], row));

export const FLAG_REGISTRY = Object.fromEntries(
  FLAG_REGISTRY_LIST.map(entry => [entry.key, entry]),
) as Readonly<Record<FlagName, FlagRegistryEntry>>;
