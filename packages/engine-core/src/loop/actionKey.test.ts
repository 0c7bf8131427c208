/*
 * Checks when two tool calls count as the same action. Keys keep only the telling arguments of
 * some tools and fall back on the full fingerprint for the rest. Scripts are keyed by what they
 * look at, or else by length and checksum.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../../tests/processorTime.ts';
import { actionFingerprint } from './actionFingerprint.ts';
import { buildKey, runJsScriptSignature, scriptSignature } from './actionKey.ts';

// Coordinates snap to the nearest 50: 124 / 50 = 2.48 gives 100, while 125 / 50 = 2.5 rounds up to
// 150. A missing one counts as 0. The name toString must not find the method that every object
// inherits.
test.each([
  ['click_at', { x: 124, y: 310 }, 'click_at:100,300'],
  ['click_at', { x: 80, y: 290 }, 'click_at:100,300'],
  ['click_at', { x: 125, y: 310 }, 'click_at:150,300'],
  ['click_at', { ref: 'e7', x: 80, y: 290 }, 'click_at:ref=e7'],
  ['mobile_tap', { ref: 'e7', x: 80 }, 'mobile_tap:100,0'],
  ['scroll_at', { ref: '', x: 500, y: 500, direction: 'down' }, 'scroll_at:500,500,down'],
  ['type_text_at', { ref: 'e7', text: 'Anna' }, 'type_text_at:ref=e7'],
  ['click_at', { label: ' Article 1 ' }, 'click_at:label=article 1'],
  // Each article has its own "Delete".
  ['click_at', { label: 'Delete', ref: 'e7' }, 'click_at:ref=e7'],
  ['mobile_type_text', { text: 'Anna' }, 'mobile_type_text:{"text":"Anna"}'],
  ['key_combination', { intent: 'Go on', keys: ['Tab'] }, 'key_combination:{"keys":["Tab"]}'],
  ['toString', {}, 'toString:{}'],
])('%s with %j is known as %s', (name, args, key) => {
  expect(buildKey({ name, args })).toBe(key);
});

// Only the start is compared, so "code=40:" gives the length and leaves the checksum open. Neither
// "article" nor ".a" names the tag a.
test.each([
  ['return [...document.links].map(l => l.href)', 'dom:links'],
  ['document.getElementsByTagName("button").length', 'dom:buttons'],
  ["document.querySelectorAll('main > a.item, BUTTON:not([disabled])')", 'dom:buttons+links'],
  [
    'document.querySelectorAll(`[role="button"]`); document.querySelectorAll("[onclick]")',
    'dom:buttons+click-handlers',
  ],
  ['document.querySelectorAll("article, .a")', 'code=40:'],
  ['document.title', 'dom:document.title'],
  ['document.titles', 'code=15:'],
])('the script %s looks at %s', (code, signature) => {
  expect(runJsScriptSignature(code)).toMatch(new RegExp(`^${signature.replace('+', '\\+')}`));
});

test('scripts that look at nothing known are told apart letter by letter', () => {
  expect(scriptSignature('abc')).toBe('3:96354');
  // Spaces are evened out only for the search for targets; the checksum takes the code as it came.
  expect(runJsScriptSignature('f( 1 )')).not.toBe(runJsScriptSignature('f(1)'));
  expect(runJsScriptSignature(undefined)).toBe(`code=${scriptSignature('""')}`);
});

test('a huge script with open quotes is read in no time', () => {
  // These are 900,000 characters in which no quote is closed properly. Without its limit of 1000,
  // the pattern would scan from each quote to the end.
  const script = 'querySelectorAll("'.repeat(50_000);
  expect(processorTime(() => runJsScriptSignature(script))).toBeLessThan(3000);
});

test('calls are the same whatever they are for and however their arguments are ordered', () => {
  // The intent is dropped inside nested objects too, but null, undefined and a missing key stay
  // distinct, as do 1 and "1".
  const call = actionFingerprint('fill', { a: 1, fields: [{ x: null, intent: 'why' }], intent: 'name' });
  expect(actionFingerprint('fill', { intent: 'again', fields: [{ x: null }], a: 1 })).toBe(call);
  expect(actionFingerprint('fill', { a: 1, fields: [{ x: undefined }] })).not.toBe(call);
  expect(actionFingerprint('fill', { a: '1', fields: [{ x: null }] })).not.toBe(call);
});
