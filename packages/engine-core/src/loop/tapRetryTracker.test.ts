/*
 * Checks how repeated taps become a remembered place. The table hands taps straight to a tracker,
 * while the later tests go through trackTapRetry with a tracker, a store and a list of known
 * memories that the calls of one test share. Each tap is judged by those before it, so the order
 * of the calls decides what is saved.
 */
import type { ProjectMemoryItem } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { observed } from '../actions/observed.fixture.ts';
import { TapRetryTracker, trackTapRetry } from './tapRetryTracker.ts';

type Tap = [screen: string, y: number, size: number];

// A proposal needs at least two attempts before the change. Sizes are compared with the picture
// just before: from 1050 to 1155 is 105 / 1050 = 0.1, which already counts, while 1154 gives about
// 0.099 and does not.
test.each<[string, Tap[], string | undefined]>([
  [
    'the tap that changed the picture',
    [
      ['Login', 400, 1000],
      ['Login', 460, 1050],
      ['Login', 500, 1155],
    ],
    "On 'Login', 'tap 500' succeeded at tap coordinates (500, 500)",
  ],
  [
    'the tap before another screen is named',
    [
      ['Login', 400, 1000],
      ['Login', 460, 1000],
      ['Home', 500, 1000],
    ],
    "On 'Login', 'tap 460' succeeded at tap coordinates (500, 460)",
  ],
  [
    'nothing while the picture stays',
    [
      ['Login', 400, 1000],
      ['Login', 460, 1050],
      ['Login', 500, 1154],
    ],
    undefined,
  ],
  [
    'nothing when the first tap worked',
    [
      ['Login', 400, 1000],
      ['Home', 460, 1000],
    ],
    undefined,
  ],
  [
    'nothing without a picture',
    [
      ['Login', 400, 1000],
      ['Login', 460, 1000],
      ['Login', 500, 0],
    ],
    undefined,
  ],
  [
    'the tap with the first picture',
    [
      ['Login', 400, 0],
      ['Login', 460, 0],
      ['Login', 500, 900],
    ],
    "On 'Login', 'tap 500' succeeded at tap coordinates (500, 500)",
  ],
])('remembers %s', (_, taps, proposal) => {
  const tracker = new TapRetryTracker();
  const answers = taps.map(([screen, y, size]) => tracker.recordTap(screen, 500, y, `tap ${y}`, size));
  // pop also takes the last answer off the list, so the line below looks only at the earlier taps,
  // which must propose nothing.
  expect(answers.pop()?.memoryProposal).toBe(proposal);
  expect(answers.every(answer => !answer.memoryProposal)).toBe(true);
});

function project() {
  const tracker = new TapRetryTracker();
  const saved: ProjectMemoryItem[] = [];
  const known: ProjectMemoryItem[] = [];
  const upsert = vi.fn(async (item: ProjectMemoryItem) => void saved.push(item));
  // Place, intent and picture size stay the same from call to call, so only another screen name or
  // a reset makes a difference, and a repeated round yields the very same text.
  const call = (name: string, screen: string, size = 100) =>
    trackTapRetry(
      { log: () => {} },
      tracker,
      { name, args: { screen, x: 500, y: 400, intent: 'open the menu' } },
      observed({ screenshot: 'A'.repeat(size) }),
      { upsert },
      'project_1',
      known,
      true,
    );
  return { saved, known, upsert, call };
}

test('a place that was hard to hit is saved once', async () => {
  const { saved, known, call } = project();
  // The second round proposes the same sentence again, and it is dropped because the first round
  // has put it among the known items.
  for (let round = 0; round < 2; round++) {
    await call('mobile_tap', 'Login');
    await call('mobile_long_press', 'Login');
    await call('mobile_tap', 'Home');
  }
  expect(saved).toMatchObject([
    { projectId: 'project_1', source: 'system', text: expect.stringContaining("On 'Login'") },
  ]);
  expect(known).toEqual(saved);
});

// The screenshot resets the tracker, so the tap on 'Home' finds no attempts. Without that, the two
// taps on 'Login' would be saved.
test('any other action on the phone begins anew', async () => {
  const { saved, call } = project();
  await call('mobile_tap', 'Login');
  await call('mobile_tap', 'Login');
  await call('mobile_screenshot', 'Login');
  await call('mobile_tap', 'Home');
  expect(saved).toEqual([]);
});

test('a memory that could not be stored does not count as known', async () => {
  const { known, upsert, call } = project();
  // The item joins the known ones only after the store has taken it. Otherwise a later try with
  // the same text would be dropped as a duplicate, though nothing was stored.
  upsert.mockRejectedValueOnce(new Error('disk full'));
  await call('mobile_tap', 'Login');
  await call('mobile_tap', 'Login');
  await expect(call('mobile_tap', 'Home')).rejects.toThrow('disk full');
  expect(known).toEqual([]);
});
