// Which words of a message may be the address of an app, in every form in which people type one. Whether the user wants
// anything tested there only the sense of the message tells.
import { classifyHost } from '../errors/preflightErrors.ts';
import { endingOf } from './hostEndings.ts';
import {
  ensureUrlProtocol,
  extractHttpUrls,
  stripUrlTrailingPunctuation,
  UNSPACED,
} from './navigationScope.ts';

/** The last one is a name within one's own network ("devbox:3000"), which only its port tells from an ordinary word. */
const HOSTS = [
  String.raw`\[[\da-f:]+\]`,
  String.raw`\d{1,3}(?:\.\d{1,3}){3}`,
  'localhost',
  String.raw`(?:[\p{L}\p{N}_-]+\.)+\p{L}[\p{L}\d-]+`,
  String.raw`[a-z][\w-]*(?=:\d{4})`,
].join('|');
const TYPED = new RegExp(
  String.raw`(?<![\p{L}\p{N}@._~:/\\-])(?:${HOSTS})(?::\d{2,5})?(?![\p{L}\p{N}@_-]|:\S)(?:[/?#][^\s"'<>„“”«»]*)?`,
  'giu',
);

/** Everybody has these, and nobody a site of that name: "invoice.pdf", "Node.js" */
const FILE =
  /^[^/:]+\.(?:[cm]?[jt]sx?|json|txt|html?|css|csv|pdf|png|jpe?g|gif|svg|xml|ya?ml|docx?|xlsx?|pptx?|log|sql|php|java|vue|zip|mov|mp[34]|apk)$/i;
/** "README.md", while "shop.md" is a site in Moldova. */
const isFile = (word: string): boolean => FILE.test(word) || /^[A-Z][\w-]*\.md$/.test(word);

/** "http//shop.com", "htps:/shop.com": whoever misses it tests another app. But not "HTTP/1.1". */
const MISTYPED = /(?<![\p{L}\p{N}])(?!https?:\/\/)h+t+p+(s?)(?:[:;,.] ?[/\\]{1,2}|\/\/)(?=[\p{L}\p{N}[])/giu;

/** Each once and with its scheme. */
export function addressesIn(written: string): string[] {
  const text = written.replace(MISTYPED, 'http$1://');
  const linked = extractHttpUrls(text);
  const rest = linked.reduce((left, url) => left.replace(url, ' '), text).replace(WRITTEN_ON, ' ');
  const typed = (rest.match(TYPED) ?? []).map(stripUrlTrailingPunctuation).filter(isAddress);
  return [...new Set([...linked, ...typed.map(ensureUrlProtocol)])].filter(url => URL.canParse(url));
}

const PORT =
  /(?<![\p{L}\p{N}])(?:(?:port|puerto|porta|порт|端口|ポート)(?!\p{L})[^\d\n]{0,16}|localhost(?= )\s*|(?<=^|\s):)(\d{4,5})(?!\d)/giu;

/** "It runs on port 5173": on the server of the app, if that is in the user's own network, and else on their machine. */
export function portsIn(text: string, app = ''): string[] {
  const { hostname = '' } = URL.parse(app) ?? {};
  const host = hostname && classifyHost(hostname) ? hostname : 'localhost';
  return [...text.matchAll(PORT)]
    .map(([, port]) => `http://${host}:${port}`)
    .filter(url => URL.canParse(url));
}

/** What such a sentence says next would pass for a part of the name. */
const WRITTEN_ON = new RegExp(`[${UNSPACED}]+`, 'gu');

function isAddress(word: string): boolean {
  const { hostname = '', port } = URL.parse(`http://${word}`) ?? {};
  // "Look at the cart.Then pay"
  const isSentence = /^[^:/?#]*\.\p{Lu}\p{Ll}/u.test(word);
  if (!hostname || isFile(word) || isSentence) return false;
  const isNumber = /^\d+(?:\.\d+){3}$/.test(hostname);
  return (
    isNumber || Boolean(port) || classifyHost(hostname) !== undefined || endingOf(hostname) !== 'unknown'
  );
}
