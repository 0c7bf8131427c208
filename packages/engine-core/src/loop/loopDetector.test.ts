/*
 * Feeds made-up tool calls and results to a LoopDetector, without a browser or a model, and checks
 * at which step it warns and at which it blocks. Most tests describe an agent as a function from a
 * step's index to a step; follow plays it against a fresh detector and reports the first warning
 * and the first block. The tests at the end keep one detector in hand, because they grant
 * extensions, begin a new step or look at single verdicts. The detector remembers what it has
 * observed, so the order of the steps is part of every case.
 */
import { expect, test } from 'vitest';
import { observed } from '../actions/observed.fixture.ts';
import type { DrainResult, PageChange } from '../contracts/browserService.ts';
import type { LoopCheckResult } from '../contracts/guards.ts';
import type { ToolCallResult } from '../contracts/loop.ts';
import { LoopDetector } from './loopDetector.ts';

type Step = [name: string, args?: Record<string, unknown>, result?: Partial<ToolCallResult>];

const came = (name: string): PageChange => ({ what: 'came', role: 'listitem', name });
const ticking: PageChange = { what: 'text', role: 'time', name: '12:01', before: '12:00', after: '12:01' };
const shown = (url: string, aiSnapshot?: string) => observed({ url, aiSnapshot });

const OK = { status: 200, headers: {}, truncated: false };

/**
 * A block goes by its mechanism, so that a test can tell a repeated action from a lack of progress
 * or a silent backend.
 */
const verdictOf = (result: LoopCheckResult): string =>
  result.action === 'force_block' ? result.mechanism : result.action;

function observer(detector = new LoopDetector()) {
  // The spread is shallow: a step with a response of its own replaces the whole default, so {
  // reason: 'x' } arrives without a status.
  return ([name, args = {}, result]: Step): string =>
    verdictOf(detector.observe({ name, args }, { response: { status: 'ok' }, ...result }));
}

/** When the agent is warned and when it is stopped, counted from 1; nothing when it never is. */
function follow(stepAt: (index: number) => Step, most = 60) {
  const observe = observer();
  const verdicts = Array.from({ length: most }, (_, index) => observe(stepAt(index)));
  // Without a block this is -1, which makes stopped 0 and why undefined. Steps after the block are
  // still played, but only the first one is reported.
  const stop = verdicts.findIndex(verdict => !['proceed', 'warn'].includes(verdict));
  return { warned: verdicts.indexOf('warn') + 1, stopped: stop + 1, why: verdicts[stop] };
}

const sameAction = { warned: 3, stopped: 5, why: 'consecutive_sameaction' };
/**
 * Gives each index a text of its own: 0 is "a", 25 is "z", 26 is "aa", 27 is "bb".
 */
const letter = (index: number) => String.fromCharCode(97 + (index % 26)).repeat(1 + Math.floor(index / 26));

// Two limits are at work. The same call in vain is warned at the third try and stopped at the
// fifth; with a note after each click, the clicks fall on steps 1, 3, 5, 7 and 9, hence 5 and 9.
// Where the calls differ or only look, the count of actions without progress decides: a block at
// 18, a warning 6 earlier, at 12.
test.each<[string, (index: number) => Step, object]>([
  ['the same dead button', () => ['click_at', { label: 'Export' }], sameAction],
  [
    'a dead button beside a clock',
    () => ['click_at', { ref: 'e1' }, observed({ changes: [ticking] })],
    sameAction,
  ],
  [
    'a refused click, whatever it is said to be for',
    index => [
      'click_at',
      { label: 'Pay', intent: letter(index) },
      { response: { status: 'refused' }, isMetaTool: true },
    ],
    sameAction,
  ],
  [
    'a dead button, with another note after each click',
    index =>
      index % 2
        ? ['log_observation', { fact: letter(index) }, { isMetaTool: true, finding: letter(index) }]
        : ['click_at', { label: 'Export' }],
    { warned: 5, stopped: 9, why: 'consecutive_sameaction' },
  ],
  ['the same text in a dead field', () => ['type_text_at', { ref: 'e1', text: 'abc' }], sameAction],
  [
    'a field that takes none of ever other values',
    index => ['type_text_at', { ref: 'e1', text: letter(index) }],
    { warned: 12, stopped: 18, why: 'structural' },
  ],
  [
    'pictures of a page that stays as it is',
    () => ['screenshot'],
    { warned: 12, stopped: 18, why: 'structural' },
  ],
  [
    'a page that never loads',
    index => (index % 2 ? ['wait', { seconds: 5 }] : ['screenshot']),
    { warned: 12, stopped: 18, why: 'structural' },
  ],
  [
    'reports that are refused, in ever other words',
    index => ['report_issue', { title: letter(index) }, { response: { reason: 'x' }, isMetaTool: true }],
    { warned: 12, stopped: 18, why: 'structural' },
  ],
  [
    'ever other values that the server takes, without a sign on the page',
    index =>
      index % 2
        ? [
            'click_at',
            { label: 'Save' },
            {
              ...shown('https://shop.test/'),
              response: {
                events: { recentWrites: [{ method: 'PUT', url: '/doc', status: 204, durationMs: 9 }] },
              },
            },
          ]
        : [
            'type_text_at',
            { label: 'Title', text: letter(index) },
            observed({
              changes: [{ what: 'value', role: 'textbox', name: 'Title', after: letter(index) }],
              url: 'https://shop.test/',
            }),
          ],
    { warned: 28, stopped: 34, why: 'structural' },
  ],
  [
    'a counter on a phone that goes up and up',
    index => ['mobile_tap', { x: 500, y: 500 }, shown('', `- text: ${index} pieces`)],
    { warned: 13, stopped: 19, why: 'structural' },
  ],
  [
    'one script with ever other results',
    index => [
      'run_js',
      { code: 'return document.links' },
      observed({
        metadata: { jsResult: { value: letter(index), truncated: false } },
        url: 'https://shop.test/',
      }),
    ],
    { warned: 17, stopped: 23, why: 'structural' },
  ],
  [
    'one button that the page answers with ever other texts',
    index => [
      'click_at',
      { label: 'Next' },
      observed({ changes: [came(letter(index))], url: 'https://shop.test/' }),
    ],
    { warned: 17, stopped: 23, why: 'structural' },
  ],
])('%s: an agent goes in circles', (_name, stepAt, expected) => {
  // Later numbers mean that some steps were not counted. In the cases with 17 and 23, the first
  // step is progress and the next four are free news, so counting begins at step 6 and reaches 12
  // at step 17 and 18 at step 23.
  expect(follow(stepAt)).toEqual(expected);
});

/** Its script draws it for the first time after so many steps, and it ticks at every second step from then on. */
const besideClock =
  (stepAt: (index: number) => Step, first = Number.POSITIVE_INFINITY) =>
  (index: number): Step => {
    const [name, args, result] = stepAt(index);
    // With first at 3, it ticks at the indexes 3, 5, 7 and so on. The default of infinity is not
    // reached, which gives the same page without a clock.
    const ticks = index >= first && (index - first) % 2 === 0;
    // Only has to differ from step to step; from index 50 on it is no real time any more, as in
    // 12:00:60.
    const time = `12:00:${10 + index}`;
    const tick: PageChange =
      index === first
        ? { what: 'came', role: 'time', name: time }
        : { what: 'text', role: 'time', name: time, before: '12:00:09', after: time };
    // The step's own metadata survives, while address, picture and changes are set here. From the
    // first tick on the picture differs at every step, even where no change is listed.
    const page = {
      ...result?.observation,
      url: 'https://shop.test/',
      screenshot: btoa(`A picture of ${index < first ? 'the shop' : time}`),
      changes: ticks ? [tick] : [],
      ...(ticks && { aiSnapshot: `- time: ${time}` }),
    };
    return [name, args, { ...result, ...observed(page) }];
  };

/**
 * The effect seen at Save clears the counted tries in each round, so only the lack of progress can
 * stop this agent.
 */
const refused: Step[] = [
  ['type_text_at', { label: 'Payee', text: 'Bakery' }],
  ['type_text_at', { label: 'Amount', text: '-1' }],
  // The same words are written into the page once more.
  ['click_at', { label: 'Save' }, observed({ metadata: { effectObserved: true } })],
];

test.each<[string, (index: number) => Step]>([
  ['a dead button', () => ['click_at', { label: 'Export' }]],
  ['a dead button, looked at after each click', index => (index % 2 ? ['screenshot'] : ['click_at', {}])],
  ['the same wrong value', index => refused[index % refused.length]!],
  ['the same page', () => ['navigate', { url: '/' }]],
])('%s: a clock beside it gives an agent no more time', (_name, stepAt) => {
  const quiet = follow(besideClock(stepAt));
  // Were it 0, the loop below would not run at all, and the test would pass without having
  // compared anything.
  expect(quiet.stopped).toBeGreaterThan(0);
  for (let first = 0; first < quiet.stopped; first += 1) {
    expect(follow(besideClock(stepAt, first)), `it comes at step ${first}`).toEqual(quiet);
  }
});

// Most cases change the label, text or address with the index. The one that looks for a long time
// has nine scrolls between two notes, which stays below the warning at 12.
test.each<[string, (index: number) => Step]>([
  [
    'uses one control after the other',
    index => ['click_at', { label: letter(index) }, observed({ changes: [came(letter(index))] })],
  ],
  [
    'uses controls that only look different then, beside a clock',
    index => [
      'click_at',
      { label: letter(index) },
      observed({ changes: [ticking], metadata: { effectObserved: true } }),
    ],
  ],
  [
    'opens one list of times after the other',
    index => [
      'click_at',
      { label: letter(index) },
      observed({ changes: [{ what: 'came', role: 'option', name: '10:30' }] }),
    ],
  ],
  ['opens pages', index => ['navigate', {}, shown(`https://shop.test/${letter(index)}`)]],
  [
    'looks for a long time, and notes down what it finds',
    index =>
      index % 10 === 9
        ? ['log_observation', {}, { isMetaTool: true, finding: letter(index) }]
        : ['scroll_document', { direction: 'down' }],
  ],
  ['reads one thing after the other', index => ['recall_history', { query: index }, { isMetaTool: true }]],
  ['checks one text after the other', index => ['wait_for_element', { textContent: letter(index) }]],
  [
    'gives the app time after every action',
    index =>
      index % 2
        ? ['wait']
        : ['click_at', { label: letter(index) }, observed({ changes: [came(letter(index))] })],
  ],
  [
    'sees new screens on a phone',
    index => ['mobile_tap', { x: 500, y: 900 }, shown('', `- heading "${letter(index)}"`)],
  ],
])('an agent that %s is never warned', (_name, stepAt) => {
  // Thirty steps are well past the block at 18, so an agent whose steps all counted against it
  // would be caught.
  expect(follow(stepAt, 30)).toEqual({ warned: 0, stopped: 0, why: undefined });
});

test('whoever taps "+" on a phone several times before looking has not tried it in vain', () => {
  // The first nine taps bring no picture, snapshot or list of changes, so they are not counted as
  // tries in vain. Otherwise the third would be warned and the fifth stopped.
  const tap = (index: number): Step => [
    'mobile_tap',
    { x: 1, y: 1 },
    observed(index < 9 ? {} : { aiSnapshot: '- text: 10' }),
  ];
  expect(follow(tap, 10)).toMatchObject({ warned: 0, stopped: 0 });
});

test.each<[string, (index: number) => Step]>([
  [
    'a page that counts its visits',
    index => ['navigate', {}, shown('https://shop.test/', `- text: ${index}`)],
  ],
  [
    'a request that is answered with the next number',
    index => [
      'http_request',
      { url: '/next' },
      observed({ metadata: { httpResponse: { ...OK, body: `${index}` } }, url: 'https://shop.test/' }),
    ],
  ],
])('%s may be loaded ten times', (_name, stepAt) => {
  // Ten steps cannot reach the warning at 12 for lack of progress, so what could fail here is the
  // count of equal calls.
  expect(follow(stepAt, 10)).toMatchObject({ warned: 0, stopped: 0 });
});

test('forty entries, each with a box to tick, are no circle when each appears on the page', () => {
  const typed = (name: string, after: string): Step => [
    'type_text_at',
    { label: name, text: after },
    observed({ changes: [{ what: 'value', role: 'textbox', name, after }] }),
  ];
  const ticked: PageChange = { what: 'state', role: 'checkbox', name: 'All day', after: 'checked' };
  const addEntry = (title: string): Step[] => [
    typed('Title', title),
    typed('Starts', '2027-01-10'),
    ['click_at', { label: 'All day' }, observed({ changes: [ticked] })],
    ['click_at', { label: 'Add event' }, observed({ changes: [came(title)] })],
  ];
  const steps = Array.from({ length: 40 }, (_, index) => addEntry(`Gala ${letter(index)}`)).flat();
  // The length is passed because the default of 60 steps would end after 15 of the 40 entries.
  expect(follow(index => steps[index]!, steps.length)).toMatchObject({ warned: 0, stopped: 0 });
});

test('a dead button that was reported is no repetition in the next test', () => {
  const observe = observer();
  const click: Step = ['click_at', { label: 'Export' }];
  const report: Step = ['report_issue', {}, { isMetaTool: true, finding: 'Export does nothing' }];
  // The report sets the tries back to none, so the clicks count 1, 2, then 1, 2 again. Without
  // that, the click after the report would be the third and bring a warning.
  expect([click, click, report, click, click].map(observe)).toEqual(Array(5).fill('proceed'));
  expect(observe(click)).toBe('warn');
});

test('a judge gives an agent without progress room for more, and a new step begins afresh', () => {
  const detector = new LoopDetector();
  const observe = observer(detector);
  // Only the last verdict is returned; the warning that comes on the way, at a count of 12, is not
  // seen here.
  const look = (times: number) => Array.from({ length: times }, () => observe(['screenshot'])).at(-1);
  expect(look(18)).toBe('structural');
  // Puts the count back from 18 to 18 - 10 = 8, so nine more looks reach 17 and the tenth is
  // blocked again.
  detector.grantExtension('structural', 10);
  expect(look(9)).toBe('proceed');
  expect(look(1)).toBe('structural');
  detector.resetForNewStep();
  expect(look(17)).toBe('proceed');
});

test('a backend that lets three writes in a row time out stops the run until it answers again', () => {
  const detector = new LoopDetector();
  const observe = observer(detector);
  const save = (url: string, timedOut: boolean) =>
    observe([
      'click_at',
      { ref: 'save' },
      {
        ...observed({ url, metadata: { effectObserved: true } }),
        drainResult: { timedOut } as DrainResult,
      },
    ]);
  const [a, b] = ['https://shop.test/a', 'https://shop.test/b'];
  // The count belongs to one address: two timeouts at a, then the change to b begins again at 1.
  // The third at b is the one that blocks.
  expect([save(a, true), save(a, true), save(b, true), save(b, true)]).toEqual(Array(4).fill('proceed'));
  expect(save(b, true)).toBe('infra');
  // Has no effect, as only the lack of progress can be extended. The wait passes because waiting
  // is exempt from this block, and go_back shows that the count still stands.
  detector.grantExtension('infra', 10);
  expect(observe(['wait'])).toBe('proceed');
  expect(observe(['go_back'])).toBe('infra');
  expect(save(b, false)).toBe('proceed');
});
