/*
 * Runs the functions that grading uses to read pages, notes and model replies through
 * testHostileTexts, which gets them as a table from name to function of one text. Each entry puts
 * that text into one argument or a short frame around it, and plain fixed values fill the rest.
 * Functions that can take the text as their sole argument are listed bare. Where two arguments can
 * carry it, a second entry swaps the places.
 */
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { buildBlindReadQuestion, classifyBlindReadAnswer } from './judges/blindReader.ts';
import { parseConceptClassification } from './judges/conceptClassifier.ts';
import { buildRegradeQuestion } from './judges/criterionRegrader.ts';
import { parseExtraction } from './judges/stateExtractor.ts';
import { detectNarrativeObservedValue } from './notes/narrativeValue.ts';
import { decideSetupNoteGrounding } from './notes/setupNotes.ts';
import { evaluate } from './predicates/evaluate.ts';
import {
  checkTextAssertsCount,
  checkTextAssertsModification,
  compareDifferential,
} from './screens/changes.ts';
import { extractStateFromAriaSnapshot, routeDomVerify } from './screens/outlineFacts.ts';
import { comparePresence } from './screens/presence.ts';
import { compareTyped } from './values/compareTyped.ts';
import { recognizeTypedAtom } from './values/typedAtoms.ts';

/**
 * Without `as const` the status would widen to string when it is spread into the setup note below.
 */
const step = { stepIndex: 1, status: 'passed' } as const;

/**
 * The text is both the only line and a key of the counts: screen('a') has text ['a'] and counts {
 * a: 2 }.
 */
const screen = (text: string) => ({ objects: [], text: [text], labels: [], counts: { [text]: 2 } });

testHostileTexts({
  compareTyped: text => compareTyped(text, '7', 'number'),
  'compareTyped of a long value': text => compareTyped('7', text, 'number'),
  recognizeTypedAtom,
  detectNarrativeObservedValue: text => detectNarrativeObservedValue(`In step 3 we retried ${text}`, '42'),
  decideSetupNoteGrounding: text =>
    decideSetupNoteGrounding({
      ...step,
      stepType: 'setup',
      note: `Not clicked ${text}`,
      toolCallsInWindow: [],
    }),
  comparePresence: text => comparePresence(screen(`a7 ${text}`), 'a7'),
  'comparePresence of a long target': text => comparePresence(screen('a7'), `a7 ${text}`),
  // Both screens are equal here, so there is no change to find; the entry after it compares two
  // that differ.
  compareDifferential: text => compareDifferential(screen(text), screen(text), '3 notes', 'modification'),
  'compareDifferential of a long target': text =>
    compareDifferential(screen('a'), screen('b'), `3 notes ${text}`, 'count'),
  checkTextAssertsCount: text => checkTextAssertsCount(`there are ${text}`),
  checkTextAssertsModification,
  extractStateFromAriaSnapshot: text => extractStateFromAriaSnapshot(`- button "${text}"`),
  routeDomVerify: text =>
    routeDomVerify({ assertionKind: 'absence', target: 'a 7.50', afterSnapshot: `- main: a ${text}` }),
  evaluate: text =>
    evaluate({ op: 'presence', observation: { ref: text, when: 'after' } }, { after: screen(text) }),
  // The string and the object stay open, so the parser gets broken JSON unless the text itself
  // closes them.
  parseExtraction: text => parseExtraction(`{"${text}`),
  parseConceptClassification,
  classifyBlindReadAnswer,
  buildBlindReadQuestion: text => buildBlindReadQuestion(text, 'a 7.50'),
  'buildBlindReadQuestion of a long value': text => buildBlindReadQuestion('a 7.50', text),
  buildRegradeQuestion: text => buildRegradeQuestion(text, text),
});
