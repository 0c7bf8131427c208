import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

/** Where agents look that only do what comes first find little: others have done that before them. */
export const buildMethodSection = ({
  platform,
  snapshotOnly,
}: Pick<ExplorerSession, 'platform' | 'snapshotOnly'>): string =>
  section(
    'WHERE DEFECTS ARE',
    'The ordinary way was tried by those who made the app. Go it once, briefly, and spend the rest of a thorough test where they have not looked:',
    '- Take another kind, type, range or option than the one that is offered first, and save with it as well. Enter the least that the app accepts. Use all that the page offers to create.',
    `- Whatever you have set: save it, leave, open it again and ${platform === 'web' ? 'load the page' : 'start the app'} anew. It has to be as you left it. A choice that is not kept is as much a defect as an error message.`,
    '- Do ordinary things with what is not ordinary: copy, move, undo, delete or search something that is marked, locked, filtered, nested, empty, finished or long past.',
    '- After each change, look wherever else it should show: lists, counters, totals, marks, history, what is planned next.',
    `- Open one thing over another, and drop something half-way. ${snapshotOnly ? 'Does anything stay that should be gone?' : 'Then look at the picture: does anything stay, cover something or stand in the wrong place?'}`,
    '- What is odd and you cannot explain, report with your doubt in the description. A result is not right because the app has warned of it.',
    "- Work on things of your own, which you create, wherever you can. What you had to change of the user's, put back as it was.",
  );
