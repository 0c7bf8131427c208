import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { buildBlindReadQuestion, classifyBlindReadAnswer } from './judges/blindReader.ts';
import { parseConceptClassification } from './judges/conceptClassifier.ts';
import { buildRegradeQuestion } from './judges/criterionRegrader.ts';
import { parseExtraction } from './judges/stateExtractor.ts';
import { buildTerminalErrorReadQuestion, interpretTerminalReadOutcome } from './judges/terminalError.ts';
import { admitsGuess } from './notes/guesses.ts';
import { detectNarrativeObservedValue } from './notes/narrativeValue.ts';
import { applyNoteContradictionFloor } from './notes/noteContradiction.ts';
import { detectCriterionSelfContradiction } from './notes/selfContradiction.ts';
import { decideSetupNoteGrounding } from './notes/setupNotes.ts';
import { evaluate } from './predicates/evaluate.ts';
import {
  checkTextAssertsCount,
  checkTextAssertsModification,
  compareDifferential,
} from './screens/changes.ts';
import { extractStateFromAriaSnapshot, routeDomVerify } from './screens/outlineFacts.ts';
import { comparePresence } from './screens/presence.ts';
import { compareNote, compareTyped } from './values/compareTyped.ts';
import {
  citedValueForType,
  explainTypedAtomVeto,
  findOtherValue,
  recognizeTypedAtom,
} from './values/typedAtoms.ts';

const criterion = { check: 'The order is placed', strict: true, passed: true };
const step = { stepIndex: 1, status: 'passed' } as const;

const screen = (text: string) => ({ objects: [], text: [text], labels: [], counts: { [text]: 2 } });

testHostileTexts({
  compareTyped: text => compareTyped(text, '7', 'number'),
  'compareTyped of a long value': text => compareTyped('7', text, 'number'),
  compareNote: text => compareNote(`It is 5 ${text}`, '7', 'number'),
  findOtherValue: text => findOtherValue(`5 ${text}`, { value: '7 rows', matchType: 'number' }),
  admitsGuess: text => admitsGuess('The list is shown', `Could not be verified ${text}`),
  citedValueForType: text => citedValueForType(text, 'number'),
  recognizeTypedAtom,
  explainTypedAtomVeto,
  'detectCriterionSelfContradiction of a long check': text =>
    detectCriterionSelfContradiction(`Shows ${text}`, 'It is not there'),
  'detectCriterionSelfContradiction of a long note': text =>
    detectCriterionSelfContradiction('The list is shown', `The list is not ${text}`),
  applyNoteContradictionFloor: text =>
    applyNoteContradictionFloor(
      [{ ...step, criteriaResults: [{ ...criterion, note: `${text} error ${text}` }] }],
      {
        enforce: false,
      },
    ),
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
  parseExtraction: text => parseExtraction(`{"${text}`),
  parseConceptClassification,
  classifyBlindReadAnswer,
  interpretTerminalReadOutcome: text =>
    interpretTerminalReadOutcome({ kind: 'observed', observed: `No error ${text}` }),
  buildBlindReadQuestion: text => buildBlindReadQuestion(text, 'a 7.50'),
  'buildBlindReadQuestion of a long value': text => buildBlindReadQuestion('a 7.50', text),
  buildRegradeQuestion: text => buildRegradeQuestion(text, text),
  buildTerminalErrorReadQuestion: text => buildTerminalErrorReadQuestion([text]),
});
