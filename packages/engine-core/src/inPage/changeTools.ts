import { canvasShare } from './capture/canvases.ts';
import { workLeft } from './changes/delays.ts';
import { comeToRest, expectInput } from './changes/rest.ts';
import { textInOtherCase, waitForText } from './changes/waitForText.ts';
import { awaitWords } from './changes/words.ts';

/** What changes in the document: whether an input had an effect, and whether the page has come to rest. */
export const changeTools = {
  expectInput,
  comeToRest,
  workLeft,
  awaitWords,
  waitForText,
  textInOtherCase,
  canvasShare,
};
