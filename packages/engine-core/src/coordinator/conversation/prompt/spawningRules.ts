/*
 * Writes the rules by which the lead agent sends out Explorers. Two rules hold in both modes; the
 * rest is one of two lists, picked by `isParallel`, which the system prompt sets only for web
 * chats that ask for it.
 */
import { section } from '../../../prompts/section.ts';
import type { LeadSession } from './leadSession.ts';

export const buildSpawningRules = ({ isParallel }: Pick<LeadSession, 'isParallel'>): string =>
  section(
    'SPAWNING RULES',
    '- One area for each Explorer. It finds its way by itself and can see more than you: give it goals and what is known of the area, not clicks.',
    '- If an agent fails, send it again only when a second try can bring more. A cause that the user can remove is a question to the user.',
    ...(isParallel ? PARALLEL : SEQUENTIAL),
  );

/**
 * Both lists are read only when the function is called, so they may stand below it.
 */
const PARALLEL = [
  '### Parallel spawning',
  'Explorers of independent areas go out together, with `background`. In the foreground stays whose result you need first: discovery, and whoever registers or signs in for the others.',
  'What the user allows only so often ("one order at most") is for all of them together: say in each `prompt` who may do it, and who does without.',
];
const SEQUENTIAL = [
  '### Sequential spawning (Explorers only)',
  'Explorers go out one after the other, never with `background`. Whoever registers or signs in for the others is the first.',
];
