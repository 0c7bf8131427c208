import { canvasShare } from './capture/canvases.ts';
import { type ClickMark, showClickMark } from './capture/clickMark.ts';
import { coversTexts, coverTexts, shownTexts, uncoverFields } from './capture/coveredTexts.ts';
import { type LineBreak, lineBreaks } from './capture/lineBreaks.ts';
import {
  notePassed,
  onMessage,
  type PassedMessage,
  takePassedMessages,
  unseenMessages,
} from './capture/messages.ts';
import { type NamelessControl, namelessControl, namelessControls } from './capture/namelessControls.ts';
import { measurePage, openDocument, openPane, putScrollBack, scrollPane } from './capture/scrollPanes.ts';
import { type ShownState, shownStates } from './capture/shownStates.ts';
import { goOn, holdStill, runningAnimations } from './capture/stillness.ts';
import { type Step, takeScrolling, takeSteps, unseenSteps } from './capture/trail.ts';
import { effectWatch, entryHasChanged, lastChange, lastRoutine } from './changes/effectWatch.ts';
import { weighTurns } from './changes/lateTurns.ts';
import { nextFrame, now } from './changes/time.ts';
import { takeSilentScripts } from './changes/workers.ts';
import { shadowTrees } from './domObserver.ts';

/** What happened in a document between two pictures. */
export interface DocumentNews {
  documentId: string;
  messages: PassedMessage[];
  steps: Step[];
}

export interface Glance extends DocumentNews {
  scrolled: { x: number; y: number };
  canvasShare: number;
  /** What the addresses in the document start from. */
  baseUrl: string;
  /** What stands in password fields, to be kept out of the outline. */
  secrets: string[];
  /** By boxes that only pictures show. */
  coversTexts: boolean;
  /** Text stands right in an editable text box, where the driver does not see it. */
  hasEditorText: boolean;
  /** Things to click that have no text. */
  namelessControls: NamelessControl[];
  /** States of elements that the driver does not tell. */
  shownStates: ShownState[];
  /** Where the driver would glue two words together. */
  lineBreaks: LineBreak[];
  /** Scripts of workers of which the browser never says that they have arrived. */
  silentScripts: string[];
  /** Something moves all the time, so that places are good for the present frame alone. */
  isMoving: boolean;
  /** The page stands still until it is told to go on. */
  isHeld: boolean;
}

/**
 * A document that is about to end tells the host what it has seen. The console is the one way that neither leaves
 * something in the page nor depends on what the page allows.
 */
const HAND_OVER = 'zorvanta: seen before the end ';
const { debug, clear } = console;
const { stringify } = JSON;

const documentId = `${performance.timeOrigin} ${Math.random()}`;

/** Slides and clocks rarely stand still for longer. */
const MOVING_MS = 1000;

let isLeaving = false;
let lastGlance = 0;

function handOver(): void {
  const news: DocumentNews = { documentId, messages: unseenMessages(), steps: unseenSteps() };
  if (news.messages.length + news.steps.length > 0) debug.call(console, HAND_OVER + stringify(news));
}

addEventListener('beforeunload', () => {
  isLeaving = true;
  if (window === top) {
    debug.call(console, 'zorvanta: leaves');
    // Whoever comes back would hear of all errors once more, as if they had to do with that.
    clear.call(console);
  }
  handOver();
  // When a page comes back from the browser's memory, the driver does not find the frames in it. Like this it is loaded anew.
  if (window === top && length > 0) addEventListener('unload', () => {});
});
// Until the next document comes, this one still shows messages. Events of its very end reach nobody.
onMessage(() => {
  if (isLeaving) handOver();
});

/** What a picture of the page needs to know. */
export const captureTools = {
  /** Call it right before a picture is taken. */
  glance(click: ClickMark | undefined): Glance {
    isLeaving = false;
    lastGlance = now();
    effectWatch.isTold = true;
    for (const words of weighTurns()) notePassed(words);
    showClickMark(click?.documentId === documentId ? click : undefined);
    uncoverFields();
    return {
      documentId,
      messages: takePassedMessages(),
      steps: takeSteps(),
      scrolled: takeScrolling(),
      canvasShare: canvasShare(),
      baseUrl: document.baseURI,
      secrets: passwords(),
      coversTexts: coversTexts(),
      hasEditorText: hasEditorText(),
      namelessControls: namelessControls(),
      shownStates: shownStates(),
      lineBreaks: lineBreaks(),
      silentScripts: takeSilentScripts(),
      isMoving: lastGlance - lastRoutine < MOVING_MS || runningAnimations().length > 0,
      isHeld: holdStill(),
    };
  },

  goOn,
  nextFrame,
  shownTexts,
  coverTexts,
  namelessControl,

  documentId: (): string => documentId,

  isPdf: (): boolean => document.contentType === 'application/pdf',

  /** Not what changes all the time anyway, unless it stands beside this element. */
  hasChangedSinceGlance: (element?: Element): boolean =>
    lastChange > lastGlance || (element !== undefined && entryHasChanged(element, lastGlance)),

  hideClickMark: (): void => showClickMark(undefined),

  measurePage,
  openDocument,
  openPane,
  scrollPane,
  putScrollBack,
};

const everywhere = <Kind extends Element>(selector: string): Kind[] =>
  [document, ...shadowTrees()].flatMap(root => [...root.querySelectorAll<Kind>(selector)]);

function hasEditorText(): boolean {
  const editors = everywhere('[role=textbox]:not(input, textarea)');
  return editors.some(({ childNodes }) =>
    [...childNodes].some(node => node instanceof Text && node.data.trim() !== ''),
  );
}

function passwords(): string[] {
  const fields = everywhere<HTMLInputElement>('input[type=password]');
  return fields.map(({ value }) => value).filter(Boolean);
}
