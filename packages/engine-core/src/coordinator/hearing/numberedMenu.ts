// A reply that only picks from the numbered options of the message before it: "1 and 3", "the second one".

interface MenuSelection {
  /** Counted from 1, ascending. */
  selectedIndices: number[];
  selectedOptions: string[];
  allOptions: string[];
}

/** Also in bold, as models like to write. */
const OPTION = /^[\s*]*(\d+)[.)]\**\s+(\S.*\S)\s*$/;

export function extractNumberedMenu(text: string | undefined): string[] | undefined {
  const options: string[] = [];
  for (const line of (text ?? '').split('\n')) {
    const [, number, option] = line.match(OPTION) ?? [];
    if (option && Number(number) === options.length + 1) options.push(option);
  }
  return options.length >= 2 ? options : undefined;
}

const LONGEST_PICK = 60;
const ORDINALS = ['first', 'second', 'third', 'fourth', 'fifth', 'sixth', 'seventh'];
/** What may stand around a pick. Any other word says more than that, and somebody has to understand it. */
const SELECTION_FILLER = new Set(
  [
    'and or both all of them it option options the those these one ones please pls do go run now too also let lets',
    'pick choose select two three four five six seven',
    'und y e et i og och en ve и та 和 と 및',
    ...ORDINALS,
  ]
    .join(' ')
    .split(' '),
);

/** Before a pick. Behind it, it says that all is well: "all ok" */
const ASSENT = /^(?:(?:yeah|yes|ok|okay|sure)(?!\p{L})[\s,.!]*)+/u;

function parseSelection(userText: string | undefined, optionCount: number): number[] | undefined {
  const text = (userText ?? '').trim().toLowerCase().replace(ASSENT, '');
  if (!text || text.length > LONGEST_PICK || optionCount < 1) return undefined;
  const words: string[] = text.match(/\p{L}+/gu) ?? [];
  if (!words.every(word => SELECTION_FILLER.has(word))) return undefined;

  const picked = new Set<number>();
  for (const [, from, to] of text.matchAll(/(\d+)(?:\s*[-–—]\s*(\d+))?/g)) {
    const last = Math.min(Number(to ?? from), optionCount);
    for (let number = Number(from); number <= last; number++) picked.add(number);
  }
  for (const word of words) if (ORDINALS.includes(word)) picked.add(ORDINALS.indexOf(word) + 1);
  if (words.includes('both') && optionCount >= 2) picked.add(1).add(2);
  if (words.includes('all')) for (let number = 1; number <= optionCount; number++) picked.add(number);

  const valid = [...picked].filter(number => number >= 1 && number <= optionCount);
  return valid.length > 0 ? valid.sort((a, b) => a - b) : undefined;
}

export function resolveMenuSelection(
  priorModelText: string | undefined,
  userText: string,
): MenuSelection | undefined {
  const allOptions = extractNumberedMenu(priorModelText);
  const selectedIndices = allOptions && parseSelection(userText, allOptions.length);
  if (!selectedIndices) return undefined;
  return {
    selectedIndices,
    selectedOptions: selectedIndices.map(number => allOptions[number - 1]!),
    allOptions,
  };
}

export const buildMenuSelectionTask = ({ selectedOptions }: MenuSelection): string =>
  [
    'I picked these options from the menu you just offered — do them now:',
    ...selectedOptions.map((option, index) => `${index + 1}. ${option}`),
    '',
    'This is a task to execute, not a question about prior findings.',
  ].join('\n');
