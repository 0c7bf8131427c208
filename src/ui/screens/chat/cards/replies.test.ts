// What cards say in the user's name, and what the lead agent makes of it.
import type { ScopeArea, ScopeCheckpointData } from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  newCoordinator,
  say,
} from '../../../../../packages/engine-core/src/coordinator/coordinator.fixture.ts';
import { approvalOfPlans, type PlanCheckpointData, toPlanItem } from './plans/planData.ts';
import {
  approvalMessage,
  approvedScope,
  defaultSelectedAreaIndices,
  type ScopeApproval,
} from './scope/scopeApproval.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The path of the URL is the length of the name, so "Cart" gets 4 and each area in `AREAS` has its
 * own.
 */
const areaOf = (name: string, risk: ScopeArea['risk'] = 'high'): ScopeArea => ({
  name,
  url: `https://shop.test/${name.length}`,
  risk,
  reason: '',
  requires_auth: false,
});
/**
 * The second name holds commas and full stops, which also divide the list in the reply.
 * `listOfAreas` drops the stop of "incl." before the comma or blank that follows only where a
 * blank comes next, and keeps the one inside "v2.0". The third area is the only one that requires
 * a login.
 */
const AREAS = [
  areaOf('Cart'),
  areaOf('Log in, incl. refunds, v2.0'),
  { ...areaOf('Don’t miss this', 'low'), requires_auth: true },
];
/**
 * Each plan repeats the name of its area, because `approvedScope` matches the two by name.
 */
const SCOPE: ScopeCheckpointData = {
  areas: AREAS,
  needs: [],
  initial_plans: AREAS.map(({ name, url }) => ({ area: name, url, focus: [`Look at ${name}`] })),
};

/**
 * A plan is dated after a scope, so that it is the later card when both are there. What was
 * decided lies beside `data` in the arguments, not inside it.
 */
const card = (type: string, data: object, decided: object = {}): ChatMessage => ({
  id: `msg_${type}`,
  sessionId: 'chat',
  role: 'model',
  timestamp: type === 'plan' ? 2 : 1,
  text: type,
  actionName: 'present_checkpoint',
  actionArgs: { type, title: type, data, ...decided },
});

/** The areas that agents are sent to when the user replies to these cards, and what they are told. */
async function sendOut(cards: ChatMessage[], reply: string) {
  // Collects what each explorer is told; the fake explorer then ends at once with "Done.".
  const tasks: string[] = [];
  const chat = newCoordinator({
    config: { parallelChildren: true },
    explorer: task => {
      tasks.push(task);
      return [say('Done.')];
    },
  });
  // The cards have to be in the store before the reply is sent, as the reply refers to them.
  chat.store.messages.push(...cards);
  await chat.runtime.sendMessage(chat.store.session, reply);
  // Cuts the text up to the first colon and blank, so "Agent: Cart" would leave "Cart". A colon
  // later in the name would survive.
  const started = chat.store.messages.filter(({ actionName }) => actionName === 'spawn_agent');
  return { areas: started.map(({ text = '' }) => text.replace(/^[^:]*: /, '')), tasks, store: chat.store };
}

/**
 * Builds the card and the reply from the same places, so that the two agree. With places 1 and 2
 * the card gets `adjustedAreas` and the reply names both areas; with all three the card stays as
 * it was and the reply says that all are tested.
 */
const approvalOf = (places: number[], others: Partial<ScopeApproval> = {}): [ChatMessage[], string] => {
  const kept = places.map(place => AREAS[place]!);
  const text = approvalMessage({ kept, isWhole: kept.length === AREAS.length, accounts: [], ...others });
  const decided = approvedScope({ type: 'scope', title: 'scope', data: SCOPE }, places);
  return [[card('scope', SCOPE, decided)], text];
};

test.each<[string, number[], Partial<ScopeApproval>]>([
  ['all areas', [0, 1, 2], {}],
  ['some areas, whatever their names hold', [1, 2], { authMethod: 'autonomous' }],
  [
    'an account, which the card has stored by itself',
    [0],
    { accounts: [{ name: 'anna@shop.test', secret: 'x' }], testEmail: 'anna@shop.test' },
  ],
])('an approved scope is tested: %s', async (_case, places, others) => {
  const { areas, store } = await sendOut(...approvalOf(places, others));
  // Both sides are sorted, because the order in which agents start does not matter here.
  expect(areas.toSorted()).toEqual(places.map(place => AREAS[place]!.name).toSorted());
  // The reply carries the login but not the secret, so no credential may appear in the
  // coordinator's store.
  expect(store.credentials.size).toBe(0);
});

// The reply names places 0 and 2, yet place 2 requires a login, so "Cart" alone is left.
test('nobody is sent to where the user would have to sign in, when they skip that', async () => {
  const { areas } = await sendOut(...approvalOf([0, 2], { authMethod: 'skip' }));
  expect(areas).toEqual(['Cart']);
});

test.each([
  ['after a scope', [card('scope', SCOPE)]],
  ['without one', []],
])('a changed plan is what agents get, %s', async (_case, before) => {
  const plans: PlanCheckpointData[] = [
    { area: 'Cart, incl. fees', focus: ['Count the 7 vouchers'], steps: [] },
  ];
  // The offer differs from the decision in two ways: it has another focus for the first area, and
  // a second area. Neither may win over what the user changed.
  const offered = {
    plans: [
      { area: 'Cart, incl. fees', url: '', focus: ['Open it'] },
      { area: 'Search', url: '', focus: [] },
    ],
  };
  const decided = { adjustedPlans: plans.map(toPlanItem) };
  const { areas, tasks } = await sendOut([...before, card('plan', offered, decided)], approvalOfPlans(plans));
  expect(areas).toEqual(['Cart, incl. fees']);
  expect(tasks.join()).toContain('Count the 7 vouchers');
});

// Risk is compared without regard to case, so "HIGH" counts and gives place 1. Two low risks leave
// nothing to prefer, and both places come back.
test('areas without any risk are all ticked', () => {
  expect(defaultSelectedAreaIndices([areaOf('A', 'low'), areaOf('B', 'HIGH' as 'high')])).toEqual([1]);
  expect(defaultSelectedAreaIndices([areaOf('A', 'low'), areaOf('B', 'low')])).toEqual([0, 1]);
});
