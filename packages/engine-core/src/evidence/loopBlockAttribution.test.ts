/*
 * Checks how repeated clicks are attributed to the app or to the agent, and how controls are put
 * into words. `target` and `clicks` build records that all come from one page address, so the link
 * rows depend on their `href` alone. `others` supplies unrelated clicks that dilute the repeated
 * ones.
 */
import { expect, test } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import {
  classifyLoopBlockTarget,
  describeClickHandlerEvidence,
  describeClickTarget,
  isInteractiveClickTarget,
} from './loopBlockAttribution.ts';

test.each([
  [{ tag: 'BUTTON', role: '' }, true],
  [{ tag: 'div', role: 'MenuItem' }, true],
  [{ tag: 'div', role: 'presentation' }, false],
  [{}, false],
  [undefined, false],
])('%j is made for clicking: %s', (target, interactive) => {
  expect(isInteractiveClickTarget(target)).toBe(interactive);
});

const URL = 'https://shop.test/cart/?a=1';
const target = (tag: string, more: Partial<ClickTarget> = {}): ClickTarget => ({
  tag,
  role: '',
  text: '',
  accessibleName: tag,
  disabled: false,
  ...more,
});
/**
 * A pointer cursor by itself is no click handler, so a div with just this remains a
 * non-interactive target.
 */
const none = { inlineHandler: false, frameworkHandler: null, directListener: null, cursorPointer: true };
const clicks = (...targets: ClickTarget[]) =>
  targets.map(clickTarget => ({ toolName: 'click_at', url: URL, clickTarget }));
/**
 * Each has a tag of its own and therefore its own signature, so these clicks never form a group.
 */
const others = (count: number) => Array.from({ length: count }, (_, index) => target(`other-${index}`));

// A fragment such as "#reviews" stays on the open page, while "#/orders" counts as a page of its
// own. In the last row the div was retargeted to a button, and the button is what gets judged.
test.each([
  [target('button'), 'app-defect'],
  [target('button', { disabled: true }), 'non-interactive-target'],
  [target('a', { href: URL }), 'agent-side-noop-anchor'],
  [target('a', { href: '#' }), 'agent-side-noop-anchor'],
  [target('a', { href: `${URL}#reviews` }), 'agent-side-noop-anchor'],
  [target('a', { href: `${URL}#/orders` }), 'app-defect'],
  [target('a', { href: 'https://shop.test/orders' }), 'app-defect'],
  [target('div', { affordance: { ...none, frameworkHandler: 'react' } }), 'custom-control-unresponsive'],
  [target('div', { affordance: none }), 'non-interactive-target'],
  [target('div', { retargeted: true, retargetedTo: { tag: 'button', role: '', text: '' } }), 'app-defect'],
])('repeated clicks on %j: %s', (repeated, attribution) => {
  // Half of the clicks is enough, and of two equal halves the first counts.
  const mixed = clicks(repeated, repeated, ...others(2));
  expect(classifyLoopBlockTarget(mixed)).toEqual({ attribution, target: repeated });
});

test('without a clear target nobody is blamed', () => {
  const button = target('button');
  // No clicks, one click, twelve different ones, and a pair among five: two is less than half of
  // five.
  for (const few of [[], [button], others(12), [button, button, ...others(3)]]) {
    expect(classifyLoopBlockTarget(clicks(...few))).toEqual({ attribution: 'indeterminate' });
  }
  // A window of 3 leaves one other click and the two links, so the links hold the majority. Over
  // all seven clicks neither pair would reach half.
  const window = clicks(button, button, ...others(3), target('a'), target('a'));
  expect(classifyLoopBlockTarget(window, 3).target?.tag).toBe('a');
});

test('controls are told to people in words', () => {
  const affordance = { ...none, inlineHandler: true, frameworkHandler: 'vue', directListener: true } as const;
  expect(describeClickTarget({ tag: 'DIV', role: 'Button', text: ' Save \n it ' })).toBe(
    'div (role=button) "Save it"',
  );
  expect(describeClickTarget({})).toBe('element');
  expect(describeClickHandlerEvidence({ affordance })).toBe(
    'an inline onclick handler, a Vue click handler and a direct click event listener',
  );
  expect(describeClickHandlerEvidence({ affordance: none })).toBe('');
});
