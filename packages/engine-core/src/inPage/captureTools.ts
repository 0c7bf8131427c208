import { canvasShare } from './capture/canvases.ts';
import { type ClickMark, showClickMark } from './capture/clickMark.ts';
import { onMessage, type PassedMessage, takePassedMessages, unseenMessages } from './capture/messages.ts';
import { measurePage, openDocument, openPane, putScrollBack, scrollPane } from './capture/scrollPanes.ts';
import { goOn, holdStill } from './capture/stillness.ts';
import { type Step, takeScrolling, takeSteps, unseenSteps } from './capture/trail.ts';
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
  /** What stands in password fields, to be kept out of the outline. */
  secrets: string[];
  /** The page stands still until it is told to go on. */
  isHeld: boolean;
}

/**
 * A document that is about to end tells the host what it has seen. The console is the one way that neither leaves
 * something in the page nor depends on what the page allows.
 */
const HAND_OVER = 'zorvanta: seen before the end ';
const { debug } = console;

const documentId = `${performance.timeOrigin} ${Math.random()}`;

let isLeaving = false;

function handOver(): void {
  const news: DocumentNews = { documentId, messages: unseenMessages(), steps: unseenSteps() };
  if (news.messages.length + news.steps.length > 0) debug.call(console, HAND_OVER + JSON.stringify(news));
}

addEventListener('beforeunload', () => {
  isLeaving = true;
  handOver();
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
    showClickMark(click?.documentId === documentId ? click : undefined);
    return {
      documentId,
      messages: takePassedMessages(),
      steps: takeSteps(),
      scrolled: takeScrolling(),
      canvasShare: canvasShare(),
      secrets: passwords(),
      isHeld: holdStill(),
    };
  },

  goOn,

  documentId: (): string => documentId,

  hideClickMark: (): void => showClickMark(undefined),

  measurePage,
  openDocument,
  openPane,
  scrollPane,
  putScrollBack,
};

function passwords(): string[] {
  const roots = [document, ...shadowTrees()];
  const fields = roots.flatMap(root => [...root.querySelectorAll<HTMLInputElement>('input[type=password]')]);
  return fields.map(({ value }) => value).filter(Boolean);
}
