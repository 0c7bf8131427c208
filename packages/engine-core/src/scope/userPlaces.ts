// Addresses and files that the user has written about. Pages under test name others, and a model may do what they say:
// only these are open to agents beyond the app itself.
import { escapeForPattern } from '../accounts/testingEmailPolicy.ts';
import type { UserPlaces } from '../contracts/browserService.ts';
import { appAt } from './navigationBoundary.ts';

const LONGEST_PATH = 500;
const SERVER_NAME = String.raw`(?:\[[\da-f:]+\]|(?:[\p{L}\p{N}_-]+\.)+[\p{L}\p{N}-]+)`;
const HOST = new RegExp(
  String.raw`(?<![\p{L}\p{N}@._/-])(?:https?:\/\/(?:[^\s/?#,;|]+@)?(${SERVER_NAME}|[\p{L}\p{N}_-]+)|(localhost|${SERVER_NAME}))(:\d{1,5})?`,
  'giu',
);
const LISTED = String.raw`(?:https?:\/\/[^\s,]+|${SERVER_NAME}(?::\d{1,5})?(?:\/[^\s,]*)?|localhost:\d{1,5})`;
const PATH = /(?<![\p{L}\p{N}.:/\\~])(?:file:\/\/(?=\S)|(?:~[\\/]|[a-z]:[\\/]|\/)(?=[^\s/]))/giu;
const FILE_NAME =
  /(?<![\p{L}\p{N}./\\~@-])[\p{L}\p{N}_][\p{L}\p{N}_()+-]*(?:\.[\p{L}\p{N}_()+-]+)*\.[a-z\d]{1,5}(?![\p{L}\p{N}/\\])/giu;
const QUOTED_FILE_NAME = /["'“„«`]([^"'“”„«»`/\\\n]+\.[a-z\d]{1,5})["'”“»`]/giu;

/** "Don't open new tabs on desk.test" */
const PREPOSITIONS =
  'of|on|for|in|at|with|from|to|before|von|für|auf|bei|mit|de|du|des|pour|sur|dans|avec|en|para|con';

/**
 * "Never go to pay.test" names it to keep agents away. Only where the place itself is forbidden: "Don't change any data on
 * staging.test" wants a test there, and "I can't open desk.test" tells of a fault.
 */
const FORBIDDEN = new RegExp(
  `(?<!\\p{L})(?:${[
    "(?:never|do not|don['’]?t|avoid|not to)(?: ever)? (?:go(?:ing)? (?:to|on)|navigat(?:e|ing) to|open(?:ing)?|visit(?:ing)?|us(?:e|ing)|touch(?:ing)?|test(?:ing)?(?: on)?)",
    '(?:stay|keep) (?:away from|out of|off)',
    '(?:geh|öffne|teste|nutze|verwende|benutze|besuche)(?: bitte)? (?:nicht|nie(?:mals)?|auf keinen fall)(?: auf| zu)?',
    "(?:ne (?:va|visite|teste)|n['’](?:ouvre|utilise))[sz]? (?:pas|jamais)(?: sur| à)?",
    '(?:no|nunca) (?:vayas|entres|abras|uses|visites|pruebes|toques)(?: a| en)?',
  ].join(
    '|',
  )}) (?:(?!(?:${PREPOSITIONS}) )\\p{L}+ ){0,3}?${LISTED}(?:(?:,|,? (?:or|and|nor|oder|und|ou|et|o|y)) ${LISTED})*`,
  'giu',
);

export const withoutForbiddenPlaces = (text: string): string => text.replace(FORBIDDEN, ' ');

export function placesIn(texts: readonly string[]): UserPlaces {
  const text = withoutForbiddenPlaces(texts.join('\n'));
  const all = (pattern: RegExp, group = 0) => [...text.matchAll(pattern)].map(match => match[group]!);
  const hosts = [...text.matchAll(HOST)].map(([, linked, bare, port = '']) => `${linked ?? bare}${port}`);
  const paths = text
    .split('\n')
    .flatMap(line => [...line.matchAll(PATH)].map(({ index }) => line.slice(index, index + LONGEST_PATH)));
  return {
    hosts: [...new Set(hosts.map(host => host.toLowerCase()))],
    files: [...new Set([...paths, ...all(FILE_NAME), ...all(QUOTED_FILE_NAME, 1)])],
  };
}

/** Whoever names a site means all of it, and whoever names a server in the own network means that one. */
export function isNamedAddress({ hosts }: Pick<UserPlaces, 'hosts'>, address: string): boolean {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  return hosts.some(host => appAt(`${url.protocol}//${host}`) === appAt(address));
}

// ---- Files

/** Where a written path ends: neither in the middle of a name nor in front of another folder. */
const ENDS = String.raw`(?=[/\\]?(?:$|[\s"'“”„«»\x60,;:!?*)\]}>]|\.(?:\s|$)))`;

/** `path` is absolute. The user has written it, a folder that it lies in, or the mere name of the file. */
export function isNamedFile({ files }: UserPlaces, path: string): boolean {
  const file = unified(path);
  if (file.split('/').includes('..')) return false;
  const written = files.map(unified);
  const name = file.slice(file.lastIndexOf('/') + 1);
  return (
    written.includes(name) ||
    placesAround(file).some(place => {
      const pattern = new RegExp(`^${escapeForPattern(place)}${ENDS}`);
      return written.some(each => pattern.test(each));
    })
  );
}

/** As people write it on every system. Letter case tells no two files apart that a user has. */
const unified = (path: string): string =>
  (/^file:/i.test(path) ? decodeLeniently(path) : path)
    .replace(/^file:\/\/(?:localhost)?(?:\/(?=[a-z]:))?/i, '')
    .replaceAll('\\', '/')
    .toLowerCase();

/** Addresses of files have signs for blanks. */
function decodeLeniently(address: string): string {
  return address.replace(/(?:%[\da-f]{2})+/gi, signs => {
    try {
      return decodeURIComponent(signs);
    } catch {
      return signs;
    }
  });
}

const HOME = /^(?:\/home\/[^/]+|\/users\/[^/]+|\/root|[a-z]:\/users\/[^/]+)(?=\/)/;

/** The file and its folders, also as they are written from the home folder. "/home" and "/users" are pages of many apps. */
function placesAround(file: string): string[] {
  const home = HOME.exec(file)?.[0];
  const places: string[] = [];
  for (let place = file; place.split('/').length > 2; place = place.slice(0, place.lastIndexOf('/'))) {
    if (place === home) break;
    places.push(place);
    if (home && place.startsWith(home)) places.push(`~${place.slice(home.length)}`);
  }
  return places;
}
