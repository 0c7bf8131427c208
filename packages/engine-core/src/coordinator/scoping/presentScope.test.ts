/*
 * Calls the present_checkpoint tool the way a model would and checks three things: the card in the
 * chat, the answer to the model and the state of the turn. Most scopes go through a helper that
 * opens a turn, presents and ends it again. Tests that need to change the turn beforehand, or
 * expect a refusal, open it themselves and have to end it, too.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { cardsOf } from '../chat/cards.ts';
import { newCoordinator } from '../coordinator.fixture.ts';
import { turnWith } from '../findings/card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const area = (name: string, more = {}) => ({
  name,
  url: `https://shop.test/${name.toLowerCase()}`,
  risk: 'high',
  reason: `${name} earns money`,
  requires_auth: false,
  ...more,
});
const plan = (name: string, more = {}) => ({ area: name, url: `/${name}`, focus: ['It works'], ...more });
const account = { description: 'A test account', type: 'credentials' };

/**
 * Ends the turn before it reads the store, and takes the last message and the last scope card from
 * it. A chat can be passed in to set its options or to listen to it first.
 */
async function presentScope(data: unknown, chat = newCoordinator()) {
  const { end, turn } = await turnWith([], chat);
  const answer = await chat.answerTo('present_checkpoint', { type: 'scope', title: '', data });
  await end();
  const message = chat.store.messages.at(-1);
  return { chat, turn, answer, message, card: cardsOf(chat.store.messages, 'scope').at(-1) };
}

test('what the user approves is what is tested, whatever the model left out', async () => {
  // Sloppy on purpose: an area that is only a string, one without a name, an unknown risk, needs
  // that are not a list, a plan under a slightly different name and a plan without an area.
  const { card, message } = await presentScope({
    areas: [
      area('Cart'),
      'Search',
      { url: '/nameless' },
      area('Orders', { requires_auth: true, risk: 'huge' }),
    ],
    needs: account,
    initial_plans: [plan('Orders page', { skip: 'No refunds' }), plan('Imprint')],
  });
  expect(message?.text).toBe('scope checkpoint');
  // The nameless area is gone, an unknown or missing risk has become medium, and Imprint, which
  // only had a plan, is now an area.
  expect(card?.data.areas.map(({ name, risk }) => `${name} ${risk}`)).toEqual([
    'Cart high',
    'Search medium',
    'Orders medium',
    'Imprint medium',
  ]);
  // Cart had no plan and gets one whose focus is its reason. The model's own skip for Orders stays
  // in front of the note on the missing credentials.
  expect(card?.data.initial_plans).toMatchObject([
    { area: 'Cart', focus: ['Cart earns money'] },
    { area: 'Search' },
    {
      area: 'Orders',
      skip: 'No refunds. Credentials not provided — testing unauthenticated flows only',
    },
    { area: 'Imprint' },
  ]);
});

test.each<[string, Parameters<typeof newCoordinator>[0], object, unknown]>([
  ['is tested at once', {}, { autoApproved: true, autoRunActive: true }, 'awaiting_curation'],
  ['waits for approval', { config: { resultFirstDiscovery: false } }, {}, 'awaiting_curation'],
  [
    'is left to the model on autopilot',
    { config: { resultFirstDiscovery: false, autoApprove: true } },
    { autoApproved: true },
    'auto_approved',
  ],
])('a scope that %s', async (_, options, flags, status) => {
  const chat = newCoordinator(options);
  const { answer, card, turn } = await presentScope({ areas: [area('Cart')] }, chat);
  expect(answer).toMatchObject({ status, approved_areas: [{ name: 'Cart' }] });
  // What remains besides these three keys are the flags, so the comparison also fails on a flag
  // that should not be there.
  const { type: _type, title: _title, data: _data, ...shown } = card!;
  expect(shown).toEqual(flags);
  // Only a scope that runs at once makes the run due; approval by autopilot leaves it open.
  expect(turn.scopeRun).toBe('autoRunActive' in flags ? 'due' : 'open');
});

test('whoever wants to see first what will be tested sees it, also on autopilot', async () => {
  const { chat, end, turn } = await turnWith([], newCoordinator({ config: { autoApprove: true } }));
  // Closed keeps the scope from running at once. Autopilot does not step in, as it approves scopes
  // only where result-first discovery is off.
  turn.scopeRun = 'closed';
  const data = { areas: [area('Cart')] };
  const answer = await chat.answerTo('present_checkpoint', { type: 'scope', title: '', data });
  expect(answer).toMatchObject({ status: 'awaiting_curation' });
  expect(cardsOf(chat.store.messages, 'scope')[0]).not.toHaveProperty('autoApproved');
  await end();
});

test('an approval that narrows the scope down leaves the card as it was shown', async () => {
  const chat = newCoordinator();
  const shown: ChatMessage[] = [];
  chat.runtime.on('message:added', ({ message }) => shown.push(message));
  await presentScope({ areas: [area('Cart')] }, chat);
  // The pending scope is a deep copy. If it shared its areas with the card, this would empty the
  // card as well.
  chat.runtime.chat.pendingScope!.areas.pop();
  expect(cardsOf(shown, 'scope')).toMatchObject([{ data: { areas: [{ name: 'Cart' }] } }]);
});

test.each([
  [{ type: 'scope' }, '`data.areas`'],
  [{ type: 'plan', data: 'no JSON' }, '`data.plans`'],
  [{ type: 'report', data: {} }, '`type`'],
  [{}, '`type`'],
])('%j shows the user nothing and the model its mistake', async (args, mistake) => {
  const { chat, end } = await turnWith([]);
  expect(await chat.answerTo('present_checkpoint', args)).toMatchObject({
    status: 'error',
    error: expect.stringContaining(mistake),
  });
  // A refusal has to come before the card is posted, or the user would see one that the model then
  // presents again.
  expect(chat.store.messages).toEqual([]);
  await end();
});
