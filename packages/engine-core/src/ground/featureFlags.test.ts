/*
 * Checks how environment variables, session settings and built-in defaults combine into a flag's
 * answer, and how a numeric limit is read from text. The functions under test read the environment
 * on every call, so a case can stub variables and ask again without loading the module anew. Stubs
 * are taken back after each case, or they would decide the next one.
 */
import type { FlagName } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { resolvePositiveIntEnv } from './env.ts';
import {
  clickEffectMode,
  isExperimentEnabled,
  killSwitchDisabled,
  killSwitchEnabled,
  killSwitchForcedOff,
  memoryWritebackEnabled,
  resultFirstDiscoveryEnabled,
  scopeProvenanceEnabled,
  steeringVetoEnabled,
  stepMarkerFoldEnabled,
} from './featureFlags.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

/**
 * Sets both spellings on every call. `undefined` removes a variable, so a second call also clears
 * what the first one left in the other spelling.
 */
function setFlag(name: string, bare?: string, experiment?: string) {
  vi.stubEnv(`ZORVANTA_${name}`, bare);
  vi.stubEnv(`ZORVANTA_EXPERIMENT_${name}`, experiment);
}

// GROUNDED_EXPECTATIONS is on by default, BLIND_DOUBLE_READ off.
test.each([
  { name: 'GROUNDED_EXPECTATIONS', enabled: true, disabled: false, forcedOff: false },
  { name: 'BLIND_DOUBLE_READ', enabled: false, disabled: true, forcedOff: false },
  { name: 'GROUNDED_EXPECTATIONS', experiment: '0', enabled: false, disabled: true, forcedOff: true },
  { name: 'BLIND_DOUBLE_READ', bare: '1', enabled: true, disabled: false, forcedOff: false },
  { name: 'BLIND_DOUBLE_READ', experiment: '1', enabled: true, disabled: false, forcedOff: false },
  { name: 'BLIND_DOUBLE_READ', bare: '1', experiment: '0', enabled: true, disabled: true, forcedOff: true },
  {
    name: 'BLIND_DOUBLE_READ',
    bare: 'true',
    experiment: ' 1',
    enabled: false,
    disabled: true,
    forcedOff: false,
  },
  {
    name: 'GROUNDED_EXPECTATIONS',
    bare: '',
    experiment: 'no',
    enabled: true,
    disabled: false,
    forcedOff: false,
  },
  { name: 'NO_SUCH_FLAG', enabled: false, disabled: false, forcedOff: false },
])('$name with "$bare" and "$experiment"', ({ name, bare, experiment, ...expected }) => {
  setFlag(name, bare, experiment);
  // The cast lets NO_SUCH_FLAG through. With no default of either kind it is neither enabled nor
  // disabled.
  const flag = name as FlagName;
  // The first two are not opposites: with "1" in one spelling and "0" in the other, each question
  // looks for its own value first, so both are true. Text such as " 1" or "true" matches neither
  // value and leaves the default.
  expect({
    enabled: killSwitchEnabled(flag),
    disabled: killSwitchDisabled(flag),
    forcedOff: killSwitchForcedOff(flag),
  }).toEqual(expected);
});

test('flags with one spelling ignore the other', () => {
  const read = () => [
    resultFirstDiscoveryEnabled(),
    scopeProvenanceEnabled(),
    memoryWritebackEnabled(),
    steeringVetoEnabled(),
  ];
  setFlag('RESULT_FIRST_DISCOVERY', '0');
  setFlag('SCOPE_PROVENANCE', '0');
  setFlag('MEMORY_WRITEBACK', '1');
  setFlag('STEERING_VETO', undefined, '0');
  // So far each value stands in the spelling that its flag ignores, so these are the defaults.
  expect(read()).toEqual([true, true, false, true]);
  setFlag('RESULT_FIRST_DISCOVERY', undefined, '0');
  setFlag('SCOPE_PROVENANCE', undefined, '0');
  setFlag('MEMORY_WRITEBACK', undefined, '1');
  setFlag('STEERING_VETO', '0');
  expect(read()).toEqual([false, false, true, false]);
});

test('a session setting wins over the environment', () => {
  setFlag('RESULT_FIRST_DISCOVERY', undefined, '1');
  setFlag('MEMORY_WRITEBACK', undefined, '0');
  expect(resultFirstDiscoveryEnabled({ config: { resultFirstDiscovery: false } })).toBe(false);
  expect(memoryWritebackEnabled({ config: { memoryWriteback: true } })).toBe(true);
});

test('a flag that leans on another one follows it', () => {
  setFlag('STEP_MARKER_FOLD', '1');
  // Needs PER_ACTION_BILLED_STEPS to be on by default, as this test has not set it yet.
  expect(stepMarkerFoldEnabled()).toBe(true);
  setFlag('PER_ACTION_BILLED_STEPS', '0');
  expect(stepMarkerFoldEnabled()).toBe(false);
});

test.each([
  [undefined, undefined, 'shadow'],
  ['1', undefined, 'enforce'],
  ['1', '0', 'off'],
])('click effects with "%s" and "%s": %s', (bare, experiment, mode) => {
  // Forced off is asked first: for "1" with "0", `killSwitchEnabled` alone would say true and give
  // `enforce`.
  setFlag('CLICK_EFFECT_SIGNAL', bare, experiment);
  expect(clickEffectMode()).toBe(mode);
});

test.each([
  ['a page without a process', undefined],
  ['a process without an environment', {}],
])('%s gives every default', (_, process) => {
  vi.stubGlobal('process', process);
  const read = [
    killSwitchEnabled('GROUNDED_EXPECTATIONS'),
    killSwitchEnabled('BLIND_DOUBLE_READ'),
    killSwitchDisabled('PIN_PAGE_GROUNDING'),
    isExperimentEnabled('ZORVANTA_EXPERIMENT_FAST_START_PROMPT'),
    steeringVetoEnabled(),
    memoryWritebackEnabled({ config: { memoryWriteback: true } }),
    resolvePositiveIntEnv('ZV_MAX_SNAPSHOTS', 3),
  ];
  // `process` comes back before the assertion, so that the matcher need not run without it.
  vi.unstubAllGlobals();
  expect(read).toEqual([true, false, false, false, true, true, 3]);
});

test.each([
  ['12', 12],
  ['12 pages', 12],
  ['0', 5],
  ['-3', 5],
  ['many', 5],
])('a limit of "%s" is read as %i', (text, limit) => {
  // `parseInt` stops at the first character that is no digit, so "12 pages" gives 12. "many" gives
  // NaN, which fails the comparison with zero just as "0" and "-3" do.
  vi.stubEnv('ZV_TEST_LIMIT', text);
  expect(resolvePositiveIntEnv('ZV_TEST_LIMIT', 5)).toBe(limit);
});
