/*
 * Plays scripted model answers to a small agent that works on a shop site in a browser. Three
 * turns share one agent, session and script: the first puts mugs into the cart, the second is
 * stopped on its way, and the third must still work. Their order matters, because the last turn
 * looks for the checkout link in the cart that the first one filled.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import { callTool, findRef, inOrder, say } from '../../../../tests/stand/model/index.ts';
import { openScriptedModel } from '../../../../tests/stand/scriptedAgents.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { newSmallAgent } from './runtime.fixture.ts';

const stand = openAgentBrowser();
const scripted = openScriptedModel();

test('an agent finds its way through the shop by what it reads there, and goes on after a stop', async () => {
  const { model } = scripted;
  const { agent, session, stored } = newSmallAgent({ deps: { model, computerUseService: stand.service } });
  const lastMessage = () => stored.messages.at(-1);

  let addToCart = '';
  scripted.play(
    inOrder(
      callTool('navigate', { url: `${stand.site.url}/?q=mug` }),
      conversation => callTool('click_at', { ref: findRef(conversation, 'link', /^Stoneware mug/) }),
      conversation => {
        // Outlines after this one show only what has changed.
        addToCart = findRef(conversation, 'button', 'Add to cart');
        return callTool('type_text_at', { ref: findRef(conversation, 'spinbutton', 'Quantity'), text: '2' });
      },
      () => callTool('click_at', { ref: addToCart }),
      say('Two mugs are in the cart.'),
    ),
  );
  await agent.sendMessage(session, 'Put two mugs into the cart');
  expect(lastMessage()?.text).toBe('Two mugs are in the cart.');
  // Only the tools' responses are searched, so the match proves what the shop showed and not what
  // the model was scripted to say.
  const texts = JSON.stringify(
    agent.conversationTrace.flatMap(entry => entry.parts.filter(isFunctionResponsePart)),
  );
  expect(texts).toContain('Stoneware mug is in your cart.');

  scripted.play(inOrder(callTool('navigate', { url: `${stand.site.url}/cart` }), say('Never said.')));
  // Registered once, so that the listener is gone after its first event and cannot stop the third
  // turn as well.
  agent.once('action:progress', () => void agent.stop('user_stopped'));
  await agent.sendMessage(session, 'Look into the cart');
  expect(agent.runState.getLastEndKind()).toBe('user_stopped');

  scripted.play(
    inOrder(callTool('navigate', { url: `${stand.site.url}/cart` }), conversation => {
      findRef(conversation, 'link', 'Go to checkout');
      return say('The cart can be paid.');
    }),
  );
  await agent.sendMessage(session, 'Look again');
  expect(lastMessage()?.text).toBe('The cart can be paid.');
  expect(scripted.requests.map(({ refusal }) => refusal)).toEqual([undefined, undefined]);
});
