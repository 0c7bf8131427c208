// How pages ask people to wait. What comes next takes the place of such a sign, however long the page needs for it.

import { shadowTrees } from '../domObserver.ts';
import { elementAt, isWithin } from '../elements/tree.ts';
import { LONGEST_TRANSITION_MS } from './motion.ts';
import { shownText } from './silentState.ts';

const SAYS_BUSY = '[aria-busy=true], [role=progressbar]:not([aria-valuenow]), progress:not([value])';
/**
 * These names often stay when the work is done, so they count only while something turns or shimmers, or hides the page.
 */
const CALLED_BUSY = ['spinner', 'loading', 'loader', 'skeleton', 'shimmer']
  .map(name => `[class*=${name} i], [id*=${name} i]`)
  .join();
const LONGEST_EXCUSE = 100;

const LONGEST_WORDS = 40;
const LOADING = [
  'loading|please wait|one moment|just a moment|wird geladen|bitte warten|chargement|veuillez patienter',
  'cargando|carregando|caricamento|загрузка|読み込み中|加载中|載入中|로딩',
].join('|');
/** Without dots it may be the state of an order. */
const WORKING = [
  'searching|saving|sending|checking|processing|working|typing|thinking|generating|uploading|signing in',
  'lädt|laden|suchen|speichern|wird (?:ge|ver|über)|enregistrement|traitement|(?:保存|送信|処理|確認)中',
].join('|');
/** With more words, it may be a title that was cut off: "Creating a blog with Rails…". */
const MAKING = 'preparing|creating|updating|deleting|submitting|verifying|exporting|importing';
/** "Mira is typing…" */
const WHO = '(?:\\S[^.…]{0,20} is )?';
/** Alone, or with what is on its way: "Loading orders…". */
const ASKS_TO_WAIT = new RegExp(
  `^\\s*(?:(?:${LOADING})|(?:${WHO}(?:${LOADING}|${WORKING})[^.…]*|(?:${MAKING})(?: [^\\s.…]+){0,2} ?)(?:…|\\.{2,3}))\\s*$`,
  'i',
);

export const isRequestToWait = (text: string): boolean =>
  text.length <= LONGEST_WORDS && ASKS_TO_WAIT.test(text);

/** Nothing to read, to look at or to use. Frames are often empty on purpose. */
export const isBlank = (): boolean =>
  window === top &&
  location.protocol.startsWith('http') &&
  shownText().trim() === '' &&
  ![...document.querySelectorAll(SHOWS)].some(each => each.checkVisibility());
const SHOWS = 'input, button, select, textarea, img, svg, canvas, video, iframe, frame, embed, object';

/** Advertisements may load for ever. Who has just used the form of a payment provider waits for it. */
const isForeignFrame = (): boolean => {
  try {
    return !top!.document;
  } catch {
    return !document.hasFocus();
  }
};

/** What the page shows now of that kind. */
export function waitingSigns(): Element[] {
  if (isForeignFrame()) return [];
  const signs = [document, ...shadowTrees()].flatMap(root => [
    ...[...root.querySelectorAll(SAYS_BUSY)].filter(each => !isFullBar(each) && !countsDown(each)),
    ...[...root.querySelectorAll(CALLED_BUSY)].filter(each => movesWithoutEnd(each) || hidesPage(each)),
    ...elementsThatAsk(root),
  ]);
  return signs.filter(
    sign => sign.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && hasPlace(sign),
  );
}

/** Some libraries keep a bar in every field, and give it a height while it is needed. */
const hasPlace = (sign: Element): boolean =>
  [sign, ...sign.children].some(each => {
    const { width, height } = each.getBoundingClientRect();
    return width > 0 && height > 0;
  });

/** It stands still and says "Completed", not "40% done". */
const isFullBar = (element: Element): boolean =>
  element.matches('[role=progressbar]:not([aria-busy=true])') &&
  /\p{L}/u.test(element.textContent) &&
  !/(?<!\d)\d{1,2}\s?%/.test(element.textContent) &&
  !movesWithoutEnd(element);

/** Many messages show with a bar when they are going to leave. It runs out, while a bar for work grows. */
const countsDown = (element: Element): boolean =>
  element.getAnimations().some(({ effect }) => {
    const end = Number(effect?.getComputedTiming().endTime);
    if (end <= LONGEST_TRANSITION_MS || end === Number.POSITIVE_INFINITY) return false;
    const last = effect instanceof KeyframeEffect ? effect.getKeyframes().at(-1) : undefined;
    return [last?.width, last?.transform, last?.scale].some(size =>
      /^(?:scaleX?\()?0(?!\.)/.test(String(size)),
    );
  });

/** Applications that take long to start show little else until then. */
function hidesPage(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  if (element.matches('html, body') || width * height < (innerWidth * innerHeight) / 2) return false;
  const middle = elementAt({ x: innerWidth / 2, y: innerHeight / 2 });
  const isOnTop = middle !== null && isWithin(middle, element);
  return isOnTop && element.textContent.trim().length <= LONGEST_EXCUSE && !element.querySelector(CONTROLS);
}
const CONTROLS = 'input, button, select, textarea, a';

const movesWithoutEnd = (element: Element): boolean =>
  element
    .getAnimations({ subtree: true })
    .some(({ effect }) => effect?.getComputedTiming().iterations === Number.POSITIVE_INFINITY);

function* elementsThatAsk(root: Node): Generator<Element> {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    if (parentElement && isRequestToWait(data)) yield parentElement;
  }
}
