// The tools that the browser service keeps in every document under test, bundled into one script that runs before the
// page's own. Each file holds one family; whatever a tool returns crosses to the host as plain data.
import { answerForPeople } from './browserQuestions.ts';
import { captureTools } from './captureTools.ts';
import { changeTools } from './changeTools.ts';
import { clickTools } from './clickTools.ts';
import { fieldTools } from './fieldTools.ts';
import { guardTools } from './guardTools.ts';
import { scriptTools } from './scriptTools.ts';
import { scrollTools } from './scrollTools.ts';
import { showTab } from './tabInFront.ts';

/** Frozen, because what a page put in their place would tell the host of clicks and texts that never were. */
const pageTools = Object.freeze({
  ...changeTools,
  ...captureTools,
  ...clickTools,
  ...fieldTools,
  ...guardTools,
  ...scrollTools,
  ...scriptTools,
  showTab,
});

export type PageTools = typeof pageTools;

/** The host finds the tools under this name. It is no enumerable property, so that pages do not stumble over it. */
const NAME = 'zorvantaPageTools';

if (!(NAME in globalThis)) {
  Object.defineProperty(globalThis, NAME, { value: pageTools });
  answerForPeople();
}
