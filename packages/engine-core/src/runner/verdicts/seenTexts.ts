// What the run itself has seen, whatever its agent says of it.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { buildBlindReadQuestion } from '../../grading/judges/blindReader.ts';
import { extractStateFromAriaSnapshot } from '../../grading/screens/outlineFacts.ts';
import { namesSameCountry, pinOf } from '../../plans/pinnedValues.ts';
import { addressesOn } from '../../plans/planAddresses.ts';
import { citationSubstantiates, pinPresentInPage, preparePage } from '../../reading/citations.ts';
import { matcherOf } from '../../reading/negators.ts';
import { readOutline } from '../../reading/outline.ts';
import { pagesFor } from '../evidence/outlines.ts';
import { readControls } from '../evidence/pageControls.ts';
import { showsPin } from '../evidence/pins.ts';
import { wasTold, wasToldFor } from '../evidence/toldTexts.ts';
import type { Look, PlanRun, StepFacts } from '../planRun.ts';
import { breathe } from './breathe.ts';
import { askOnce } from './judges/askOnce.ts';
import { pricesMakeShare } from './priceShares.ts';

/** Whether the step's pages show the value that the check expects; undefined when none of them can tell. */
export function showsValue(run: PlanRun, step: StepFacts, criterion: PlanCriterion): boolean | undefined {
  const isOnPage = showsPin(run, step, criterion);
  const value = pinOf(criterion, run.tokenTimestamp) ?? '';
  if (isOnPage === undefined || (isOnPage && !isAddress(value))) return isOnPage;
  if (wasToldFor(run, step, value) || isInMail(run, step, criterion, value)) return true;
  return pagesFor(step).some(
    look =>
      isShownBy(look, value, criterion.check) ||
      (isCount(value) && showsSoMany(look, Number(value))) ||
      namesSameCountry(textsOf(look), value, criterion),
  );
}

const textsOf = ({ outline }: Look): string =>
  readOutline(outline)
    .map(({ text }) => text)
    .join('\n');

const MAIL = matcherOf('e-?mails?|mails?|inbox|posteingang|courriels?|correos?');

/** A mail speaks only for a check of mail: the page may show another price. */
const isInMail = ({ runtime }: PlanRun, { step }: StepFacts, { check }: PlanCriterion, value: string) =>
  MAIL.test(`${step.text} ${check}`) &&
  runtime.emailState._fetchedEmailTexts.some(mail => pinPresentInPage(mail, value));

/** Pages show four results, and rarely a "4". */
export const isCount = (value: string): boolean => /^\d{1,3}$/.test(value.trim());

const showsSoMany = ({ outline }: Look, count: number): boolean =>
  Object.values(extractStateFromAriaSnapshot(outline).counts).includes(count);

/** Whether anything that the run has seen or been told shows the text, which is about this check. */
export const wasSeen = (run: PlanRun, step: StepFacts, text: string, check = ''): boolean =>
  isOnPages(step, text, check) ||
  run.looks.toReversed().some(look => isShownBy(look, text, check)) ||
  wasTold(run, text) ||
  otherTexts(run).some(told => pinPresentInPage(told, text));

export const isOnPages = (step: StepFacts, text: string, check = ''): boolean =>
  pagesFor(step).some(look => isShownBy(look, text, check));

function isShownBy(look: Look, text: string, check: string): boolean {
  // "Go to checkout" is no "/checkout".
  const isNamed = isAddress(text) && look.outline.includes(text.trim());
  if (isNamed && readOutline(look.outline).some(node => node.text.includes(text.trim()))) return true;
  if (!isAddress(text) && pinPresentInPage(look.outline, text)) return true;
  if (text.includes('%') && pricesMakeShare(look.outline, text)) return true;
  return tellsState(look, text) || isInAddress(LINK.test(check) ? addressesOn(look) : [look.url], text);
}

const isAddress = (text: string): boolean => /^(?:https?:\/)?\/\S+$/i.test(text.trim());

const LINK = matcherOf('links?|leads?|points?|href|verlinkt|führt|liens?|mène|enlaces?|lleva');

/** What a person sees of an element without reading it: that it is disabled, or what an empty field asks for. */
function tellsState({ outline }: Look, text: string): boolean {
  const { states, placeholders } = readControls(outline);
  return (
    states.has(text.trim().toLowerCase()) ||
    placeholders.some(placeholder => citationSubstantiates(placeholder, text))
  );
}

/** Before the checks are compared with them: to read hundreds of pages takes seconds. */
export async function readPages({ looks }: PlanRun): Promise<void> {
  for (const { outline } of looks) {
    await breathe();
    preparePage(outline);
    readControls(outline);
  }
}

/** As a whole part of it: "/cart" is not in "https://shop.test/cart-help". */
function isInAddress(addresses: readonly string[], text: string): boolean {
  const part = text.trim().replace(/\/$/, '');
  if (!/[/.?=#]/.test(part) || /\s/.test(part)) return false;
  return addresses.some(address => {
    const start = address.indexOf(part);
    const [before, behind] = [address[start - 1] ?? '/', address[start + part.length] ?? '/'];
    return start >= 0 && (part.startsWith('/') || '/.?&#='.includes(before)) && '/?&#=:'.includes(behind);
  });
}

/** Texts that no look has to show: the first page, mail, and what the plan wants typed and pressed. */
const otherTexts = ({ runtime, steps, memory, startPage }: PlanRun): string[] => [
  startPage?.pageSnapshot ?? '',
  ...runtime.emailState._fetchedEmailTexts,
  ...memory.values(),
  ...steps.filter(({ isVerify }) => !isVerify).map(({ step }) => step.text),
];

// ---- Pictures

/**
 * What somebody who does not know the text reads off the step's picture. Undefined when nobody could tell. `isNew`: of a
 * page that draws itself, only what the run has added to it counts.
 */
export async function readPicture(
  run: PlanRun,
  step: StepFacts,
  check: string,
  text: string,
  { isNew = false } = {},
): Promise<string | undefined> {
  const { blindReader } = run.runtime.baseDeps;
  if (!blindReader) return undefined;
  const first = run.looks.find(({ picture }) => picture);
  for (const look of picturesOf(step)) {
    const canvasDelta = isNew && look.canvasDominant && look !== first;
    const question = buildBlindReadQuestion(check, text, { canvasDelta });
    const images = (canvasDelta ? [first, look] : [look]).flatMap(seen => seen?.picture ?? []);
    const asked = { question, images, canvasDelta };
    const outcome = await askOnce(run, `${run.looks.indexOf(look)} ${question}`, meter =>
      blindReader(asked, meter),
    );
    if (outcome?.kind === 'observed') return outcome.observed;
  }
  return undefined;
}

/** The latest one. Who has come back to the step may have taken it of another page, so then also the one before. */
function picturesOf({ looks, wasReopened }: StepFacts): Look[] {
  const latest = looks.findLast(({ picture }) => picture);
  const earlier = wasReopened && looks.findLast(({ picture, epoch }) => picture && epoch !== latest?.epoch);
  return [latest, earlier].filter(look => !!look);
}

/** Whether they read the text there. */
export async function pictureShows(
  run: PlanRun,
  step: StepFacts,
  check: string,
  text: string,
): Promise<boolean | undefined> {
  const observed = await readPicture(run, step, check, text);
  return observed === undefined ? undefined : citationSubstantiates(observed, text);
}
