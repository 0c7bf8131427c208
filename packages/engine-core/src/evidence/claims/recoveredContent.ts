// An agent that looks too early reports content as missing which is there a moment later. These rules find what a
// claim says is missing, and look for it on the page as it is now. A real defect that they refuse is never filed, so
// they answer "recovered" only when the page shows just that content.
import { type ClaimArgs, normalizeNegativeStateText, statedFault, straightenQuotes } from './claimText.ts';

/** What a claim says is not there. */
interface MissingThing {
  name: string;
  /** A list or table that has to hold something: its mere name on the page proves nothing. */
  hasToHoldContent: boolean;
  isContainer: boolean;
  /** Described in plain words such as "passport document", which may stand anywhere on the page. */
  isDescribed: boolean;
}

export function negativeStateClaimRecoveredInSnapshot(
  args: ClaimArgs,
  snapshot: string | null | undefined,
): boolean {
  const fault = statedFault(args);
  const lines = contentLines(snapshot);
  if (!fault || lines.length === 0 || screenStillShowsClaimedEmptyState(fault, lines)) return false;
  const missing = findMissingThings(fault);
  if (missing.length > 0) return missing.every(thing => isShown(thing, lines));
  return showsGenericContent(fault, lines);
}

/** The names of what a claim says is missing, in lower case. Names of other things in the claim are left out. */
export function extractExpectedRecoveryTerms(rawClaim: string): string[] {
  return [...new Set(findMissingThings(rawClaim).map(({ name }) => name))];
}

// ---- What is said to be missing ----

const THING = 'document|attachment|file|record|row|item|entry|message|card|image';
const CONTAINER = 'table|panel|form|list|section|checklist|grid|page|view|tab|area';
const CONTENTS =
  'content|contents|data|rows|records|results|items|entries|documents|files|attachments|fields?|lists|tables|forms|panels';

const FILE_NAME = '(?<![\\w.-])[\\w.-]{1,100}\\.(?:png|jpe?g|pdf|csv|xlsx?|docx?)\\b';
/** Titles are often written in capitals throughout, so the words that follow a name have to be known. */
const CAPITALISED =
  '(?!(?:The|No|Not|Is|Are|Was|Were|Has|Have|Does|Do|Did|Cannot|Missing|Empty|Blank|Gone|Disappears?|Shown|Visible|After|Before|When|While|In|On|At|From|For|With|Without|And|Or|But)\\b)[A-Z][a-z0-9/#-]{1,40}';
const NAMES = new RegExp(
  [
    `"([^"\\n]{2,80})"`,
    '`([^`\\n]{2,80})`',
    `(?<!\\w)'([^'\\n]{2,80})'(?!\\w)`,
    `(${FILE_NAME})`,
    // "Driver License", "Invoice Q3-2024"
    `(?<!\\w)(${CAPITALISED}(?:[ \\t]{1,3}${CAPITALISED}){1,4})(?!\\w)`,
    // "the passport document"
    `(?<![\\w-])([a-z][a-z0-9-]{2,40}(?: [a-z][a-z0-9-]{2,40})?)(?= (?:${THING}|table|panel|checklist)\\b)`,
  ].join('|'),
  'g',
);

/** They stand before a name without being a part of it. */
const FILLERS =
  'the|a|an|any|all|my|our|your|its|this|that|new|newly|just|previously|uploaded|saved|created|added|submitted|expected|existing|selected|named|called|titled';
const LEADING_FILLERS = new RegExp(`^(?:(?:${FILLERS})\\s+)+`);

const MISSES_NEXT = new RegExp(
  `(?<![\\w'-])(?:no|missing|without|lacks?|lost|(?:cannot|can't|could not|couldn't|unable to) (?:find|see|locate)|(?:does not|doesn't|did not|didn't) (?:show|display|list|contain|include))(?: (?:${FILLERS}|${THING}))*$`,
);
const LACKS_CONTENT_OF_NEXT = new RegExp(`(?<![\\w'-])(?:empty|blank)(?: (?:${FILLERS}))*$`);

const LINKING =
  'is|are|was|were|be|been|has|have|had|seems?|appears?|comes? (?:up|back)|stays?|remains?|still|now|also|again|suddenly|completely|totally|entirely|to';
/** "Missing" alone, for "is missing its price" says something else. */
const PREDICATE_END =
  '(?= ?(?:$|[.,;:!?)(—–-]|(?:from|in|on|at|after|when|once|while|although|though|even|and|but|again|despite|since|until|for|under|upon|as|here)\\b))';
const NOT = "(?:not|(?:is|are|was|were|has|have)n't)";
const IS_MISSING = new RegExp(
  `^(?: (?:${LINKING}))* (?:(?:missing|absent|lost|gone|unavailable|invisible)${PREDICATE_END}` +
    `|(?:${NOT}|no longer) (?:there|found|visible|shown|displayed|listed|available|present)${PREDICATE_END}` +
    `|(?:does not|doesn't|did not|didn't|never|fails? to) (?:appears?|appeared|show up|shows up|showed up)${PREDICATE_END}` +
    "|disappear(?:s|ed)?\\b|vanish(?:es|ed)?\\b|(?:cannot|can't|could not|couldn't) be (?:found|seen)\\b)",
);
const HOLDS_NOTHING = new RegExp(
  `^(?: (?:${LINKING}))* (?:(?:empty|blank)\\b|(?:has|have|shows?|contains?|displays?|with) (?:no|zero|0) (?:${CONTENTS}|${THING})\\b)`,
);
const ANY_KIND = `${CONTENTS}|${CONTAINER}|${THING}`;
const KIND = new RegExp(`^ (${ANY_KIND})\\b`);
const KIND_AT_END = new RegExp(` (${ANY_KIND})$`);
const MERE_KIND = new RegExp(`^(?:${FILLERS}|${ANY_KIND})$`);
const CONTAINER_KIND = new RegExp(`^(?:${CONTAINER})$`);
const CONTENTS_KIND = new RegExp(`^(?:${CONTENTS})$`);

/** "No 'Delete' button in the second row": another one on the page is no answer to that. */
const ONE_OF_SEVERAL =
  /\b(?:first|second|third|fourth|last|some|other|another|one of|each|every|only|\d+ of \d+)\b/;
const CONTEXT = 80;
const DESCRIPTION_GROUP = 6;

function findMissingThings(rawClaim: string): MissingThing[] {
  const claim = straightenQuotes(rawClaim);
  return [...claim.matchAll(NAMES)].flatMap(match => {
    const written = match.slice(1).find(group => group !== undefined);
    const fullName = normalizeNegativeStateText(written).replace(LEADING_FILLERS, '');
    if (fullName.length < 3 || MERE_KIND.test(fullName)) return [];
    const absence = absenceOf(claim, match);
    if (!absence) return [];
    // The page may call the "Invoice Summary table" just "Invoice Summary".
    const kindInside = KIND_AT_END.exec(fullName);
    const kind = absence.kind ?? kindInside?.[1] ?? '';
    return [
      {
        name: fullName.slice(0, kindInside?.index),
        isDescribed: match[DESCRIPTION_GROUP] !== undefined,
        isContainer: CONTAINER_KIND.test(kind) || CONTENTS_KIND.test(kind),
        hasToHoldContent: absence.isEmpty || CONTENTS_KIND.test(kind),
      },
    ];
  });
}

/** How the claim says that the matched words are missing or empty, and as what kind of thing; nothing if it does not. */
function absenceOf(claim: string, { 0: words, index: start }: RegExpExecArray) {
  const end = start + words.length;
  const [textBefore = ''] = claim
    .slice(Math.max(0, start - CONTEXT), start)
    .split('\n')
    .slice(-1);
  const [textBehind = ''] = claim.slice(end, end + CONTEXT).split('\n', 1);
  const before = normalizeNegativeStateText(textBefore);
  const behind = ` ${normalizeNegativeStateText(textBehind)}`;
  const [kindWords = '', kind] = KIND.exec(behind) ?? [];
  const after = behind.slice(kindWords.length);
  const isEmpty = LACKS_CONTENT_OF_NEXT.test(before) || HOLDS_NOTHING.test(after);
  const isMissing = MISSES_NEXT.test(before) || IS_MISSING.test(after);
  const isOneOfSeveral = ONE_OF_SEVERAL.test(before) || ONE_OF_SEVERAL.test(after);
  return (isEmpty || isMissing) && !isOneOfSeveral ? { isEmpty, kind } : undefined;
}

// ---- What the page shows ----

const HEADING = /^\s*- (?:heading|caption)\b/;
/** What follows a heading belongs to it up to here. */
const NEXT_PART = /^\s*- (?:heading|caption|contentinfo|navigation|complementary|banner|dialog)\b/;
const LABEL = /^\s*- (?:heading|caption|tab|menuitem|columnheader|rowheader)\b/;
const CONTROL = /^\s*- (?:link|button|tab|menuitem|option|columnheader)\b/;
const INPUT = /^\s*- (?:textbox|searchbox|combobox|spinbutton)\b/;
const DATA = /^\s*- (?:blockquote\b|(?:cell|gridcell) ".*\w|(?:cell|gridcell|listitem|article)\b.*: .*\S)/;
const FILE = new RegExp(FILE_NAME);
/** The data of these stand in them; those of a heading follow it. */
const ELEMENT_WITH_CONTENT = /^\s*- (?:table|grid|treegrid|list|region|form|group)\b/;
const TABLE = /^\s*- (?:table|grid|treegrid)\b/;

/** The outline without addresses and placeholders: nobody sees the one, and the other stands for an empty field. */
function contentLines(snapshot: string | null | undefined): string[] {
  return straightenQuotes(snapshot ?? '')
    .toLowerCase()
    .split(/[\r\n]+/)
    .filter(line => line.trim() !== '' && !/^\s*- \/(?:url|baseuri|placeholder):/.test(line));
}

function isShown(thing: MissingThing, lines: string[]): boolean {
  const { name, isContainer, isDescribed, hasToHoldContent } = thing;
  return lines.some((line, index) => {
    if (!containsWords(line, name)) return false;
    if (isDescribed && ![DATA, TABLE, FILE].some(pattern => pattern.test(line))) return false;
    const isMereName = hasToHoldContent || LABEL.test(line) || (isContainer && CONTROL.test(line));
    return !isMereName || holdsContent(lines, index);
  });
}

/** For a field its own value; for a table, a section or a heading the data that belong to it. */
function holdsContent(lines: string[], index: number): boolean {
  const line = lines[index]!;
  if (INPUT.test(line)) return /: *\S/.test(line.replace(/"[^"]*"/, ''));
  const isInside = ELEMENT_WITH_CONTENT.test(line);
  if (!isInside && !HEADING.test(line)) return false;
  const below = lines.slice(index + 1);
  const end = below.findIndex(next => (isInside ? depthOf(next) <= depthOf(line) : NEXT_PART.test(next)));
  return (end < 0 ? below : below.slice(0, end)).some(next => DATA.test(next));
}

const depthOf = (line: string): number => line.search(/\S/);

const containsWords = (line: string, words: string): boolean =>
  ` ${line.replace(/[^\p{L}\p{N}]+/gu, ' ')} `.includes(` ${words.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()} `);

const SAYS_EMPTY =
  /\b(?:no|zero|0|empty|missing|without|(?:haven't|have not|don't have|do not have) (?:\w+ )?any)((?: [\p{L}\p{N}-]+){1,3})/gu;
const NOTHING_HERE =
  /\bnothing (?:here|found|yet|to (?:show|display|see))\b|\b(?:is|are) (?:currently |still )?empty\b/;
const STOP_WORDS = new Set(
  'all and after are before but can cannot click clicked clicking could does did for from gone has have its missing not now save saved saving see shown shows the then there this unable unavailable verify visible with'.split(
    ' ',
  ),
);
const ANY_CONTENT = ['content', 'data', 'entrie', 'entry', 'item', 'matche', 'record', 'result', 'row'];

/** Whether the page itself says that the claimed content is not there: "No documents yet", "0 results". */
function screenStillShowsClaimedEmptyState(fault: string, lines: string[]): boolean {
  const claimed = new Set([...ANY_CONTENT, ...nounsOf(fault)]);
  return lines.some(
    line =>
      NOTHING_HERE.test(line) ||
      [...line.matchAll(SAYS_EMPTY)].some(([, words]) => nounsOf(words!).some(word => claimed.has(word))),
  );
}

/** Words that may be nouns, in the singular. */
const nounsOf = (text: string): string[] =>
  (text.toLowerCase().match(/[\p{L}\p{N}]{3,}/gu) ?? [])
    .filter(word => !STOP_WORDS.has(word))
    .map(word => word.replace(/s$/, ''));

/** For claims without names: files where documents are missed, data in every table where rows are. */
function showsGenericContent(fault: string, lines: string[]): boolean {
  const claim = straightenQuotes(fault);
  const isAbsent = (words: RegExp) => [...claim.matchAll(words)].some(match => absenceOf(claim, match));
  if (isAbsent(/\b(?:documents?|attachments?|files?)\b/gi)) return lines.some(line => FILE.test(line));
  if (!isAbsent(/\b(?:rows?|records?|results?|table)\b/gi)) return false;
  const tables = lines.flatMap((line, index) => (TABLE.test(line) ? [index] : []));
  return tables.length > 0 && tables.every(index => holdsContent(lines, index));
}
