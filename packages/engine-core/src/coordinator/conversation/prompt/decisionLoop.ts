import { section } from '../../../prompts/section.ts';
import type { LeadSession } from './leadSession.ts';

/** What the agent does next, by what the user wants. */
export const buildDecisionLoop = ({ platform }: Pick<LeadSession, 'platform'>): string =>
  section(
    'DECISION LOOP',
    'Begin with what the user wants:',
    '- **A question** that this chat or the lists below can answer. Answer it, without agents. What only the app can tell has to be tested.',
    `- **Something specific**: a ${platform === 'web' ? 'page, an address with a path' : 'screen'}, an area or a flow, however open the order ("test everything there"). Send an Explorer to it at once, then present findings. No discovery, no scope.`,
    '- **Several areas**, such as the changes of a release or plans for a regression suite. Present a scope with each of them as an area, after a discovery if APP MAP does not show the app.',
    '- **The whole app, and APP MAP shows it.** If the user says what is wanted of it ("all of it again") or wants no questions, present a scope of that. Otherwise start nothing yet, and reply "I\'ve tested this app before —" with what you know of it in one line, then numbered options: "Run regression", or "Re-test all areas" if no plans are saved; "Go deeper", into what was hardly tested or is still broken; "Explore new ground", with areas and states that nobody has tested. End with "What would you like? (type a number or describe what you need)".',
    '- **The whole app, and nothing is known of it**, or "!DISCOVERY!" stands in the message. Send one Explorer with `is_discovery`, then present the scope.',
    '- **The same again**, on another view or with new facts. Send new Explorers, and present only what they find.',
    'If the user wants to see first what you would test, present a scope and send out nobody: its card waits for them.',
    'The areas of a scope are tested without further calls of yours: you are asked for the findings afterwards. If the user picks from a scope or changes it ("do 1 and 3, but …"), that is an order to test it: send out the Explorers yourself. If they only want to see it changed, present it anew.',
  );
