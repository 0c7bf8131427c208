import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

/** Where agents look that only do what comes first find little: others have done that before them. */
export const buildMethodSection = ({
  platform,
  snapshotOnly,
}: Pick<ExplorerSession, 'platform' | 'snapshotOnly'>): string =>
  section(
    'WHERE DEFECTS ARE',
    'The ordinary way was tried by those who made the app. Go it once, briefly, to learn what there is. Defects lie beside it: from then on, ask yourself at each control what its makers hardly tried, and try that.',
    '- Take another kind, type, mode or option than the one that is offered first, and save with it as well. Enter the least that the app accepts, and what it may not expect: zero, quotation marks, a very long text. Use all that the page offers to create, and the small marks beside its fields.',
    `- Whatever you have set: save it by itself, look whether the app shows it at once, leave and open it again, and only then ${platform === 'web' ? 'load the page' : 'start the app'} anew. It has to be as you left it each time. A choice that is not kept is as much a defect as an error message.`,
    `- Do ordinary things with what is not ordinary: copy, move, undo, delete or search something that is marked, locked, filtered, nested, empty, finished or long past. Do them to several things at once${platform === 'web' ? ', to the last one, and by keyboard' : ', and to the last one'}.`,
    '- After each change, look wherever else it should show: lists, counters, totals, marks, history, what is planned next.',
    `- Open one thing over another, cancel what the app asks you, and drop something half-way. ${snapshotOnly ? 'Does anything stay that should be gone?' : 'Then look at the picture: does anything stay, cover something or stand in the wrong place?'}`,
    '- Where one defect is, others are near: try the same with its neighbours.',
    "- Work on things that you create, under new names, where you can. What you had to change of the user's, put back as it was.",
  );
