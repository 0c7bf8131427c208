/*
 * Guards the registry that is expanded from the flag rows. Totals catch a flag that is added,
 * dropped or given another default, and sample entries check the variables and polarity derived
 * from each way of reading.
 */
import { expect, test } from 'vitest';
import { FLAG_REGISTRY, FLAG_REGISTRY_LIST, type FlagRegistryEntry } from './index.ts';

const count = (matches: (entry: FlagRegistryEntry) => boolean) => FLAG_REGISTRY_LIST.filter(matches).length;

test('holds every flag once, with the defaults that were decided', () => {
  const tally: Record<string, number> = {};
  for (const { read, defaultState } of FLAG_REGISTRY_LIST) {
    tally[`${read} ${defaultState}`] = (tally[`${read} ${defaultState}`] ?? 0) + 1;
  }
  expect(tally).toEqual({
    'killSwitch-enabled on': 19,
    'killSwitch-enabled off': 26,
    'killSwitch-disabled on': 41,
    'env-const-disabled on': 2,
    'env-const-enabled off': 1,
    'is-experiment-enabled off': 2,
    'env-direct on': 3,
    'env-direct off': 4,
    'compile-const on': 1,
  });
  // The tallies above add up to 99 rows. A repeated key would collapse in the object and leave
  // fewer.
  expect(Object.keys(FLAG_REGISTRY)).toHaveLength(99);
  expect(count(entry => entry.surfaces.includes('engine'))).toBe(92);
  // These are the flags with an experiment variable: 99 less the seven `env-direct` and the one
  // `compile-const`.
  expect(count(entry => entry.cloudForwarded)).toBe(91);
  expect(count(entry => entry.status === 'deprecated')).toBe(19);
});

test.each([
  {
    key: 'PIN_PAGE_GROUNDING',
    envVars: ['ZORVANTA_PIN_PAGE_GROUNDING', 'ZORVANTA_EXPERIMENT_PIN_PAGE_GROUNDING'],
    polarity: '0-disables',
  },
  {
    key: 'GROUNDED_EXPECTATIONS',
    envVars: ['ZORVANTA_GROUNDED_EXPECTATIONS', 'ZORVANTA_EXPERIMENT_GROUNDED_EXPECTATIONS'],
    polarity: '1-enables',
  },
  { key: 'MEMORY_WRITEBACK', envVars: ['ZORVANTA_EXPERIMENT_MEMORY_WRITEBACK'], polarity: '1-enables' },
  { key: 'STEERING_VETO', envVars: ['ZORVANTA_STEERING_VETO'], polarity: '0-disables' },
  { key: 'RUN_DISPATCH_MUTEX', envVars: ['RUN_DISPATCH_MUTEX'], polarity: '1-enables' },
  { key: 'EXTENSION_PROFILE_PERSISTENCE', envVars: [], polarity: '1-enables' },
] as const)('$key names the variables that its reader consults', expected => {
  // Arrays must agree in length and order, so the order in which variables are consulted is
  // checked too.
  expect(FLAG_REGISTRY[expected.key]).toMatchObject(expected);
});
