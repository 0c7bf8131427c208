import type { LoopDetectorConfig } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { LoopCheckResult, ProgressMilestone } from '../contracts/guards.ts';
import { hashScreenContent, LoopDetector } from './loopDetector.ts';

interface Shown {
  url?: string;
  outline?: string;
  size?: number;
  drainTimedOut?: boolean;
}

/** Does what the agent loop does for each executed call. */
function act(detector: LoopDetector, name: string, args: object = {}, shown: Shown = {}): LoopCheckResult {
  const { url, outline, size, drainTimedOut } = shown;
  if (url) detector.updateUrl(url);
  detector.updateScreenContent(outline, size, name.startsWith('scroll'));
  if (drainTimedOut !== undefined) detector.recordDrainResult({ url, drainTimedOut });
  return detector.check(name, { ...args }, 1, true);
}

const verdictOf = (result: LoopCheckResult): string =>
  result.action === 'force_block' ? result.mechanism : result.action;

/** Acts on a different target every time, so that only the rules about progress can speak. */
function wander(detector: LoopDetector, actions: number): string[] {
  return Array.from({ length: actions }, (_, i) => verdictOf(act(detector, `tool_${i % 2}`)));
}

const tracked = (config: LoopDetectorConfig = {}) => {
  const signals: ProgressMilestone[] = [];
  return { signals, detector: new LoopDetector(signal => signals.push(signal), config) };
};

test('the same click without effect warns at the third time and stops at the fifth', () => {
  const detector = new LoopDetector();
  const page = { url: 'https://shop.test/', outline: 'cart', size: 10 };
  const results = [101, 99, 102, 98, 100].map(x => act(detector, 'click_at', { x, y: 300 }, page));
  expect(results.map(verdictOf)).toEqual(['proceed', 'proceed', 'warn', 'warn', 'consecutive_sameaction']);
  expect(results[2]).toHaveProperty('message', expect.stringContaining('"click_at" attempted 3 times'));
  expect(results[4]).toHaveProperty('message', expect.stringContaining('"click_at" detected 5 times'));
});

test.each<[string, (turn: number) => Shown]>([
  ['outline', turn => ({ url: 'https://shop.test/', outline: `item ${turn}` })],
  ['address', turn => ({ url: `https://shop.test/${turn}`, outline: 'same' })],
])('the same click is no repetition while the %s changes', (_, shown) => {
  const detector = new LoopDetector();
  for (let turn = 0; turn < 12; turn++) {
    expect(act(detector, 'click_at', { ref: 'next' }, shown(turn)).action).toBe('proceed');
  }
});

test('a change of tabs ends a repetition', () => {
  const detector = new LoopDetector();
  for (let turn = 0; turn < 6; turn++) {
    act(detector, 'click_at');
    expect(act(detector, 'click_at').action).toBe('proceed');
    expect(detector.check('switch_tab', {}, 1).action).toBe('proceed');
  }
});

test('a screen that alternates between two states warns at the fifth return and then stops', () => {
  const detector = new LoopDetector();
  const results: string[] = [];
  for (let turn = 0; turn < 8; turn++) {
    act(detector, 'scroll_document', { direction: turn % 2 ? 'up' : 'down' }, { size: 30 + (turn % 2) });
    results.push(verdictOf(act(detector, `tool_${turn}`, {}, { size: 10 + (turn % 2) })));
  }
  expect(results).toEqual([...Array(6).fill('proceed'), 'warn', 'screen_cycling']);
});

test('an exploring agent may return more often, and wander twice as long', () => {
  const cycling = new LoopDetector();
  cycling.setMode('exploration');
  const results = Array.from({ length: 10 }, (_, i) =>
    verdictOf(act(cycling, `tool_${i}`, {}, { size: 10 })),
  );
  // Each warning counts as a return too: it warns at 5, 7, 9 and 11, and the next return is the thirteenth.
  expect(results).toEqual([...Array(5).fill('proceed'), ...Array(4).fill('warn'), 'screen_cycling']);

  const wandering = new LoopDetector();
  wandering.setMode('exploration');
  expect(wander(wandering, 60)).toEqual([...Array(59).fill('proceed'), 'structural']);
});

test('thirty actions without progress stop the run, and the state behind it goes to the diagnostics', () => {
  const onDiagnostics = vi.fn();
  const detector = new LoopDetector(undefined, {}, onDiagnostics);
  detector.updateUrl('https://shop.test/');
  act(detector, 'click_at', { ref: 'e1' });
  detector.markProgress();
  expect(wander(detector, 29)).toEqual(Array(29).fill('proceed'));
  expect(onDiagnostics).not.toHaveBeenCalled();

  const stop = act(detector, 'click_at', { ref: 'e1' });
  expect(stop).toMatchObject({
    mechanism: 'structural',
    message: expect.stringMatching(/^Structural loop: 30 /),
  });
  expect(onDiagnostics).toHaveBeenCalledExactlyOnceWith({
    kind: 'structural_force_block_state',
    seenRefsSize: 1,
    seenRefsSample: 'e1',
    novelRefResetCount: 1,
    novelRefBudget: 8,
    seenUrlsSize: 1,
    seenUrlsSample: 'https://shop.test/',
    lastTool: 'click_at',
    lastArgRef: 'e1',
    actionsSinceProgress: 30,
  });

  detector.grantExtension('structural', 10);
  expect(wander(detector, 10)).toEqual([...Array(9).fill('proceed'), 'structural']);
});

test('new elements are progress eight times a step', () => {
  const { detector, signals } = tracked();
  const counts = Array.from({ length: 10 }, (_, i) => {
    act(detector, 'click_at', { ref: `e${i}` });
    return detector.progressSnapshot().actionsSinceProgress;
  });
  expect(counts).toEqual([1, 1, 1, 1, 1, 1, 1, 1, 2, 3]);
  expect(signals).toEqual(Array(8).fill('novel_ref'));

  detector.resetForNewStep();
  act(detector, 'click_at', { ref: 'e9' });
  expect(signals).toHaveLength(9);
});

test('a page with a clock counts as progress 24 times a step, in its outline and on its canvas', () => {
  const { detector, signals } = tracked({ trackNovelScreenContent: true });
  for (let i = 0; i < 40; i++) detector.updateScreenContent(`12:${i}`, undefined);
  expect(signals).toHaveLength(24);
  for (let i = 0; i < 40; i++) detector.updateScreenContent(undefined, 5, false, { pixelHash: `${i}` });
  expect(signals).toHaveLength(48);
  detector.resetForNewStep();
  detector.updateScreenContent('12:0', undefined);
  expect(signals).toHaveLength(49);
});

test('addresses are new once a step, or once a run where they are remembered', () => {
  const perStep = tracked();
  const perRun = tracked({ rearmUrlNovelty: true });
  for (const { detector } of [perStep, perRun]) {
    for (let i = 0; i < 50; i++) detector.updateUrl(`https://shop.test/${i}`);
    detector.check('click_at', {}, 1);
    detector.resetForNewStep();
    detector.updateUrl('https://shop.test/0');
  }
  expect(perStep.signals).toHaveLength(51);
  expect(perStep.detector.progressSnapshot().actionsSinceProgress).toBe(0);
  expect(perRun.signals).toHaveLength(40);
  expect(perRun.detector.progressSnapshot().actionsSinceProgress).toBe(1);
});

test('a backend that lets three writes in a row time out stops the run until it answers again', () => {
  const detector = new LoopDetector();
  const save = (url: string, drainTimedOut: boolean) =>
    act(detector, 'click_at', { ref: 'save' }, { url, outline: `${Math.random()}`, drainTimedOut });
  save('https://shop.test/a', true);
  save('https://shop.test/a', true);
  expect(save('https://shop.test/b', true).action).toBe('proceed');
  // The slow actions are not held against the agent.
  expect(detector.progressSnapshot().actionsSinceProgress).toBe(1);
  save('https://shop.test/b', true);
  expect(save('https://shop.test/b', true)).toEqual({
    action: 'force_block',
    mechanism: 'infra',
    message:
      'backend_unresponsive: 3 consecutive drain timeouts on https://shop.test/b. The backend is not responding to writes. Auto-stopping.',
  });

  detector.resetForNewStep();
  detector.grantExtension('infra', 10);
  expect(detector.check('wait', {}, 1).action).toBe('proceed');
  expect(verdictOf(detector.check('switch_tab', {}, 1))).toBe('infra');
  expect(save('https://shop.test/b', false).action).toBe('proceed');
});

test('an agent that goes on after four warnings is stopped, whatever it does next', () => {
  const detector = new LoopDetector();
  for (const ref of ['a', 'b', 'c', 'd']) {
    expect(Array.from({ length: 3 }, () => act(detector, 'click_at', { ref }).action).at(-1)).toBe('warn');
  }
  expect(verdictOf(act(detector, 'navigate'))).toBe('cumulative_warn');
  detector.grantExtension('cumulative_warn', 0);
  expect(verdictOf(act(detector, 'go_back'))).toBe('cumulative_warn');
  detector.grantExtension('cumulative_warn', 10);
  expect(act(detector, 'go_forward').action).toBe('proceed');
});

test('a new step begins with a clean slate', () => {
  const detector = new LoopDetector();
  for (let i = 0; i < 4; i++) act(detector, 'click_at', {}, { size: 10 });
  detector.resetForNewStep();
  expect(detector.progressSnapshot()).toEqual({ actionsSinceProgress: 0, noProgressCount: 0 });
  expect([1, 2, 3].map(() => act(detector, 'click_at', {}, { size: 10 }).action)).toEqual([
    'proceed',
    'proceed',
    'warn',
  ]);
});

test('an outline is remembered by checksum and length', () => {
  expect(hashScreenContent('abc')).toBe('7aigaz:3');
});
