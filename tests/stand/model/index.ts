/**
 * The scripted language model of the test stand: a local server that speaks the wire formats of the three
 * model services and is as strict as they are, so that everything above the provider clients runs for real
 * without a key. A test writes the model's side of the conversation as ordinary code:
 *
 *   const model = await startScriptedModel({
 *     scenario: inOrder(
 *       callTool('navigate', { url: shop.url }),
 *       conversation => callTool('click_at', { ref: findRef(conversation, 'button', 'Add to cart') }),
 *       say('The cart holds one item.'),
 *     ),
 *   });
 *   createOpenAI({ baseURL: model.baseURLs.openai, apiKey: STAND_KEY }).chat('any-name')
 */
export * from './answers.ts';
export type { Conditions } from './conditions.ts';
export type * from './conversation.ts';
export { demoScenario, JUDGES } from './demoScenario.ts';
export { HOME_SERVERS, type HomeServer } from './homeFormat.ts';
export * from './outline.ts';
export type { RecordedRequest } from './requestLog.ts';
export { STAND_KEY } from './respond.ts';
export * from './scenarios.ts';
export * from './server.ts';
export { fetchThroughStand } from './serviceAddresses.ts';
