// What an agent's script can do. Most only read. In doubt one changes the page: then the agent has to load it anew, no more.

/** Nobody reads a longer one to the end. */
const LONGEST_SCRIPT = 8_000;

/** Their contents do nothing by themselves. */
const TEXTS =
  /"(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'|`(?:[^`\\$]|\\.|\$(?!\{))*`|(?<=[(,=:] ?)\/(?![/*])(?:[^/\\\n]|\\.)+\/|\/\/[^\n]*|\/\*[^*]*(?:\*(?!\/)[^*]*)*\*\//g;

const ACTS = new RegExp(
  [
    '\\.\\s?(?:click|submit|requestSubmit|dispatchEvent|append\\w*|prepend|before|after|remove\\w*|replace(?:With|Children|Child|State)|insert\\w*|set[A-Z]\\w*|write\\w*|assign|define\\w*|reset|close|show\\w*|exec[A-Z]\\w*|pushState|go|back|reload|clear|send\\w*)\\s?\\(',
    '\\b(?:eval|Function|import|Reflect|XMLHttpRequest|classList)\\b|\\]\\s?\\(|set(?:Timeout|Interval)\\(\\s?""',
    '(?:Element|Node|Event|Document|Window)\\.prototype|\\bmethod\\s?:',
  ].join('|'),
);

const ASSIGNS = /(?<![=!<>])=(?![=>])|\+\+|--/g;
const REACH = 200;
const DECLARES = /(?:const|let|var)\s(?:[\w$]+|[[{][^=;]*[\]}])\s?$/;
const SCROLLS = /\.scroll(?:Top|Left)\s?[-+]?$/;
const TARGET = /(?<![\w$.\])])([\w$]+)((?:\??\.[\w$]+|\[[^\]]*\])*)\s?[-+*/%&|^?]{0,3}$/;

const withoutTexts = (code: string): string => code.replace(TEXTS, '""').replace(/\s+/g, ' ');

export function mayChangePage(script: string): boolean {
  if (script.length > LONGEST_SCRIPT) return true;
  const code = withoutTexts(script);
  return ACTS.test(code) || [...code.matchAll(ASSIGNS)].some(({ index }) => !isOwn(code, index));
}

/** What the script itself has declared may take any value, but an element of the page no other content. */
function isOwn(code: string, index: number): boolean {
  const before = code.slice(Math.max(0, index - REACH), index);
  if (DECLARES.test(before) || SCROLLS.test(before)) return true;
  const [, name, path] = TARGET.exec(before) ?? [];
  if (!name) return false;
  const isOfScript = path ? '(?: ?;| ?= ?(?:[[{\\d]|""|new (?:Map|Set|Array|Object)))' : '';
  return new RegExp(`\\b(?:const|let|var) ${name.replaceAll('$', '\\$')}(?![\\w$])${isOfScript}`).test(code);
}

/** Reading is what requests do without a method. */
export const mayWriteToServer = (script: string): boolean =>
  /\bmethod\s?:|\.\s?(?:submit|requestSubmit|send\w*)\s?\(|XMLHttpRequest/.test(
    withoutTexts(script.slice(0, LONGEST_SCRIPT)),
  );
