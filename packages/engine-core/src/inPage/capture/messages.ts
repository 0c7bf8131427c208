// Toasts, banners and status messages can come and go between two pictures. This file remembers them.
import type { PassingWords } from '../changes/lateTurns.ts';
import { after, nextFrame, now } from '../changes/time.ts';
import { onDocumentChange } from '../domObserver.ts';
import { goesOn, isMeantAsMessage, type Message, messagesIn, readMessage } from './messageText.ts';

export interface PassedMessage {
  text: string;
  role: string;
  /** Milliseconds since 1970, so that the times of frames and of earlier documents compare. */
  from: number;
  to: number;
  /** The last picture showed it. */
  wasPictured: boolean;
}

/** A message while it shows. */
interface Sight extends Message {
  from: number;
  wasPictured: boolean;
  place: Node;
}

type Passed = Sight & PassedMessage;

const MOST_RECORDS = 500;
const MOST_ARRIVALS = 40;
const MOST_SIGHTS = 50;
const MOST_PASSED = 10;
/** Where more than this come or go, a list is being drawn, or a counter counts. */
const MOST_IN_ONE_PLACE = 3;
/** Between two looks. A page that changes without end must not be slowed down. */
const PAUSE_MS = 30;
/** Attributes by which pages uncover what was in the document before. */
const UNCOVERING = ['class', 'style', 'hidden', 'open', 'aria-hidden', 'data-state'];

/** Elements that may say something new, and since when. */
const arrivals = new Map<Element, number>();
const newcomers = new WeakSet<Node>();
const sights = new Map<Element, Sight>();
/** Places where too much comes and goes for messages, since the last picture. */
const lists = new Set<Node>();
let passed: Passed[] = [];
let onNews = (): void => {};
/** While the document is read in, everything in it is new. */
let isWritten = document.readyState === 'complete';
let mustLook = false;
let isLooking = false;

/** The time of all documents, which the page cannot turn back. */
export const wallTime = (): number => performance.timeOrigin + now();

/** Called whenever a message appears or passes. */
export function onMessage(listener: () => void): void {
  onNews = listener;
}

/** The messages that are gone since the last call. Those that show now will be on the next picture. */
export function takePassedMessages(): PassedMessage[] {
  // Applications put new elements in the place of old ones that said the same. Such a text has never gone.
  const showing = new Set([...sights.values()].map(({ text }) => text));
  // And the end of a dialog or of a whole screen needs no telling: the agent has seen it, and sees that it is gone.
  const isNews = ({ text, wasPictured, isMeant }: Passed) => !showing.has(text) && (!wasPictured || isMeant);
  const taken = passed.filter(isNews).map(plain);
  passed = [];
  lists.clear();
  for (const sight of sights.values()) sight.wasPictured = true;
  return taken;
}

/** Words that only showed while the agent waited. Here are those that nothing marks as a message: "Copied!" on a button. */
export function notePassed({ text, from, to }: PassingWords): void {
  if (passed.some(each => each.text.includes(text) || text.includes(each.text))) return;
  const { timeOrigin } = performance;
  passed.push({
    ...{ text, role: 'text', from: timeOrigin + from, to: timeOrigin + to, wasPictured: false },
    ...{ place: document, isMeant: false, isAnnounced: false },
  });
}

/** What nobody has seen yet and would be lost if the document ended now. */
export function unseenMessages(): PassedMessage[] {
  const to = wallTime();
  const showing = [...sights.values()].filter(({ wasPictured }) => !wasPictured);
  return [...passed, ...showing.map(sight => ({ ...sight, to }))].map(plain);
}

const plain = ({ text, role, from, to, wasPictured }: Passed): PassedMessage => ({
  text,
  role,
  from,
  to,
  wasPictured,
});

onDocumentChange(records => {
  for (const [element, sight] of sights) if (!element.isConnected) pass(element, sight);
  if (!isWritten) return;
  gatherArrivals(records);
  if (arrivals.size + sights.size > 0) lookSoon();
});

// Servers write messages into their pages, too, and scripts remove them after a while.
document.addEventListener(
  'DOMContentLoaded',
  () => {
    isWritten = true;
    const written = messagesIn(document).slice(0, MOST_ARRIVALS);
    for (const element of written) {
      newcomers.add(element);
      arrive(element);
    }
    if (written.length > 0) lookSoon();
  },
  { once: true },
);

function gatherArrivals(all: MutationRecord[]): void {
  // Whoever draws thousands of elements at once shows a message before or after them.
  const isFlood = all.length > 2 * MOST_RECORDS;
  const records = isFlood ? [...all.slice(0, MOST_RECORDS), ...all.slice(-MOST_RECORDS)] : all;
  const inserted = new Set<Node>();
  for (const { type, target, addedNodes, attributeName } of records) {
    if (type === 'attributes') {
      if (UNCOVERING.includes(attributeName!)) arrive(target);
    } else if (type === 'characterData') {
      arrive(target.parentNode);
    } else if (addedNodes.length <= MOST_ARRIVALS) {
      // Only the outermost element counts, also when its content follows piece by piece.
      const isInside = inserted.has(target);
      for (const node of addedNodes) {
        inserted.add(node);
        if (isInside) continue;
        if (node instanceof Element) newcomers.add(node);
        arrive(node instanceof Element ? node : target);
      }
    }
  }
}

function arrive(element: Node | null): void {
  if (!(element instanceof Element) || arrivals.has(element)) return;
  arrivals.set(element, wallTime());
  if (arrivals.size <= MOST_ARRIVALS) return;
  for (const each of arrivals.keys()) {
    if (isMeantAsMessage(each)) continue;
    arrivals.delete(each);
    return;
  }
  arrivals.delete(element);
}

function lookSoon(): void {
  mustLook = true;
  if (!isLooking) void look();
}

async function look(): Promise<void> {
  isLooking = true;
  while (mustLook) {
    mustLook = false;
    // Once a frame is drawn, asking for styles and boxes costs nothing.
    await nextFrame();
    await after(0);
    for (const [element, sight] of sights) lookAgain(element, sight);
    for (const [element, from] of arrivals) if (element.isConnected) lookAt(element, from);
    arrivals.clear();
    await after(PAUSE_MS);
  }
  isLooking = false;
}

function lookAt(element: Element, from: number): void {
  const place = element.parentNode;
  if (!place || [...sights.keys()].some(each => each.contains(element))) return;
  const message = readMessage(element);
  if (!message) return;
  // What was in the document before changes its styles for many reasons.
  if (!message.isAnnounced && (lists.has(place) || !newcomers.has(element))) return;
  sights.set(element, { ...message, from, place, wasPictured: false });
  dropList(place);
  if (sights.size > MOST_SIGHTS) sights.delete(sights.keys().next().value!);
  onNews();
}

function lookAgain(element: Element, sight: Sight): void {
  const message = readMessage(element);
  if (message?.text === sight.text) return;
  if (message && !sight.isAnnounced) {
    sight.text = message.text;
    return;
  }
  if (goesOn(element, sight)) {
    if (message) Object.assign(sight, message);
    else sights.delete(element);
    return;
  }
  pass(element, { ...sight, place: element });
  if (message) sights.set(element, { ...sight, ...message, from: wallTime(), wasPictured: false });
}

function pass(element: Element, sight: Sight): void {
  sights.delete(element);
  if (!sight.isAnnounced && lists.has(sight.place)) return;
  passed.push({ ...sight, to: wallTime() });
  dropList(sight.place);
  const together = passed.filter(({ place }) => place === sight.place);
  if (together.length > MOST_IN_ONE_PLACE) passed = passed.filter(each => each !== together[0]);
  if (passed.length > MOST_PASSED) {
    const least = passed.find(({ isAnnounced }) => !isAnnounced) ?? passed[0];
    passed = passed.filter(each => each !== least);
  }
  onNews();
}

/** Nothing in a list is a message, not even what had passed before the list was known for one. */
function dropList(place: Node): void {
  const isItem = (each: Sight): boolean => each.place === place && !each.isAnnounced;
  const showing = [...sights].filter(([, sight]) => isItem(sight));
  if (showing.length + passed.filter(isItem).length <= MOST_IN_ONE_PLACE) return;
  lists.add(place);
  for (const [element] of showing) sights.delete(element);
  passed = passed.filter(each => !isItem(each));
}
