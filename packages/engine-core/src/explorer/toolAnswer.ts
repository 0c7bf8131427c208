import type { ToolCallResult, ToolResponse } from '../contracts/loop.ts';

/** What the model reads of a call that was no action on the app. The turn goes on. */
export const answer = (response: ToolResponse): ToolCallResult => ({ response, isMetaTool: true });

export const endTurnWith = (response: ToolResponse): ToolCallResult => ({ ...answer(response), done: true });
