// Keeps agents from granting themselves access: a script that an agent wants to run in the page is read, never run,
// for writes of sign-in state to the browser's storage. What cannot be read for certain is refused.

type Surface = 'localStorage' | 'sessionStorage' | 'cookie';

export type AuthStateAssessment = { blocked: false } | BlockedAuthStateWrite;

export interface BlockedAuthStateWrite {
  blocked: true;
  surface: Surface;
  /** The storage key or cookie name; absent when the script computes it. */
  key?: string;
  reason: string;
  /**
   * The script plainly writes a sign-in key or a role. Only such attempts may end a run: the others are refused
   * because nobody can tell, or because a word like "lessons" contains "sso".
   */
  certain: boolean;
}

export const AUTH_STATE_REFUSAL_ERROR_CLASS = 'AuthStateMutationRefusedError';

export class AuthStateMutationRefusedError extends Error {
  override readonly name = AUTH_STATE_REFUSAL_ERROR_CLASS;
  readonly surface: Surface;
  readonly key: string | undefined;

  constructor({ surface, key, reason }: Pick<BlockedAuthStateWrite, 'surface' | 'key' | 'reason'>) {
    super(
      `Refused: this script writes protected ${surface} authentication, identity, or authorization state (${reason}). Zorvanta never grants itself a role by rewriting browser state. If the supplied account lacks the required access, stop and report the run blocked, asking the user for credentials with that role. Reads, storage clears/removals, and unrelated storage writes are still available.`,
    );
    this.surface = surface;
    this.key = key;
  }
}

/** Whether the script writes sign-in state to the browser's storage. */
export function assessAuthStateMutation(code: string): AuthStateAssessment {
  const script = joinSplitLiterals(code);
  return (
    assessStorage(script, 'localStorage') ??
    assessStorage(script, 'sessionStorage') ??
    assessCookieString(script) ??
    assessCookieStore(script) ?? { blocked: false }
  );
}

// ---- Storage ----

interface StorageWrite {
  /** Null when the script computes it. */
  key: string | null;
  /** Source text. */
  value: string;
}

const SET_ITEM = /(?:\.\s*setItem|\[\s*(['"`])setItem\1\s*\])\s*(?:\?\.\s*)?\(/gi;
const ASSIGNMENT = /^\s*(?:\|\||&&|\?\?|\+)?=(?![=>])\s*/;
const BULK_WRITE = /\b(?:Object\s*\.\s*(?:assign|defineProperty|defineProperties)|Reflect\s*\.\s*set)\s*\(/gi;
/** What every storage has, whatever it holds. */
const STORAGE_MEMBERS = ['setitem', 'getitem', 'removeitem', 'clear', 'key', 'length'];

function assessStorage(script: string, surface: 'localStorage' | 'sessionStorage') {
  if (!script.includes(surface)) return null;
  for (const { key, value } of [...itemWrites(script, surface), ...assignments(script, surface)]) {
    if (key === null) {
      return refuse(
        surface,
        `${surface} write uses a computed key, so the runtime cannot prove auth state is untouched`,
      );
    }
    const assignsPrivilege = isPrivilegeAssigningValue(value);
    if (isSensitiveKey(key)) {
      const reason = `${surface} key "${key}" carries authentication, identity, or authorization state`;
      return refuse(surface, reason, key, assignsPrivilege || isPlainAuthKey(key));
    }
    if (assignsPrivilege) {
      const reason = `${surface} write to "${key}" assigns a role, permission, or token value`;
      return refuse(surface, reason, key, true);
    }
  }
  const isBulkWrite = [...script.matchAll(BULK_WRITE)].some(call =>
    expressionAt(script, endOf(call), ',').includes(surface),
  );
  return isBulkWrite
    ? refuse(surface, `bulk ${surface} write cannot be proven free of authentication or authorization state`)
    : null;
}

/** Every later call counts, because the script may have given the storage another name. */
function itemWrites(script: string, surface: string): StorageWrite[] {
  const firstMention = script.indexOf(surface);
  return [...script.matchAll(SET_ITEM)]
    .filter(call => call.index > firstMention)
    .map(call => {
      const key = expressionAt(script, endOf(call), ',');
      const value = expressionAt(script, endOf(call) + key.length + 1);
      return { key: wholeLiteral(key), value };
    });
}

function assignments(script: string, surface: string): StorageWrite[] {
  const writes: StorageWrite[] = [];
  for (const member of script.matchAll(new RegExp(`${surface}\\s*(?:\\.\\s*([\\w$]+)|\\[)`, 'gi'))) {
    let key: string | null = member[1] ?? null;
    let end = endOf(member);
    if (key === null) {
      const inBrackets = expressionAt(script, end);
      key = wholeLiteral(inBrackets);
      end += inBrackets.length + 1;
    }
    const assignment = ASSIGNMENT.exec(script.slice(end));
    if (!assignment || STORAGE_MEMBERS.includes(key?.toLowerCase() ?? '')) continue;
    writes.push({ key, value: expressionAt(script, end + assignment[0].length, ';\n') });
  }
  return writes;
}

// ---- Cookies ----

const COOKIE_STRING_WRITE = /\bdocument\s*\.\s*cookie\s*\+?=(?!=)/gi;
const COOKIE_STORE_WRITE = /\bcookieStore\s*\.\s*set\s*\(/gi;

function assessCookieString(script: string) {
  for (const write of script.matchAll(COOKIE_STRING_WRITE)) {
    const literal = literalAtStart(script.slice(endOf(write)));
    const continues = /^\s*[+.]/.test(literal?.rest ?? '');
    if (!literal || (continues && !literal.text.includes('='))) {
      return refuse(
        'cookie',
        'document.cookie write is computed, so the runtime cannot prove auth state is untouched',
      );
    }
    // In `'session=' + token` the value is unknown, not empty.
    const cookie = continues ? `${literal.text}<computed>` : literal.text;
    if (isCookieExpiry(cookie)) continue;
    const name = cookie.slice(0, cookie.indexOf('=')).trim();
    const assignsPrivilege = isPrivilegeAssigningValue(`'${cookieValue(cookie)}'`);
    if (assignsPrivilege || isSensitiveKey(name)) return refuseCookie(name, assignsPrivilege);
  }
  return null;
}

function assessCookieStore(script: string) {
  for (const call of script.matchAll(COOKIE_STORE_WRITE)) {
    const name = wholeLiteral(expressionAt(script, endOf(call), ','));
    if (name === null) {
      return refuse(
        'cookie',
        'Cookie Store write is computed, so the runtime cannot prove auth state is untouched',
      );
    }
    if (isSensitiveKey(name)) return refuseCookie(name);
  }
  return null;
}

function refuseCookie(name: string, assignsPrivilege = false) {
  const reason = `cookie "${name}" carries authentication, identity, or authorization state`;
  return refuse('cookie', reason, name, assignsPrivilege || isPlainAuthKey(name));
}

function isCookieExpiry(cookie: string): boolean {
  return (
    /\bmax-age\s*=\s*[0-]/i.test(cookie) ||
    /\bexpires\s*=[^;]*\b19\d\d\b/i.test(cookie) ||
    cookieValue(cookie) === ''
  );
}

function cookieValue(cookie: string): string {
  const [nameAndValue] = cookie.split(';');
  return nameAndValue.includes('=') ? nameAndValue.slice(nameAndValue.indexOf('=') + 1).trim() : '';
}

// ---- Keys and values ----

const SENSITIVE_KEY_PARTS = [
  'auth',
  'token',
  'jwt',
  'session',
  'role',
  'permission',
  'privilege',
  'identity',
  'credential',
  'sso',
  'impersonat',
  'superadmin',
  'isadmin',
  'accesslevel',
  'claims',
];
const SENSITIVE_KEY_EXACT = ['admin', 'user', 'account', 'profile', 'me', 'currentuser', 'principal'];
const PLAIN_AUTH_KEY =
  /\b(?:auth|(?:access|auth|id|refresh)? ?token|jwt|sso|sid|session ?id|credentials?|user ?roles?|roles?|is ?admin|super ?admin|access ?level)\b/;

const PRIVILEGED_ROLE_LITERAL_RE =
  /^(['"`])\s*(?:super[-_\s]?admin|admin|administrator|owner|root|superuser|sysadmin)\s*\1$/i;
/** A field of a record, also in JSON inside a literal, where backslashes stand before the quotes. */
const ROLE_FIELD_RE =
  /["'`\s{,([](?:roles?|permissions?|privileges?|scopes?|is_?admin|is_?super_?admin|is_?authenticated|authenticated|token|jwt|claims|impersonate)[\s\\"'`]*[:=]/i;

function isSensitiveKey(key: string): boolean {
  const compact = key.toLowerCase().replace(/[^a-z0-9]/g, '');
  return (
    SENSITIVE_KEY_EXACT.includes(compact) ||
    compact.endsWith('sid') ||
    SENSITIVE_KEY_PARTS.some(part => compact.includes(part))
  );
}

/** Whether one of the key's own words says so: "authToken" and "user_role" do, "author" and "lessons" do not. */
function isPlainAuthKey(key: string): boolean {
  const words = key.replace(/([a-z0-9])([A-Z])/g, '$1 $2').replace(/[^A-Za-z0-9]+/g, ' ');
  return PLAIN_AUTH_KEY.test(words.toLowerCase());
}

function isPrivilegeAssigningValue(value: string): boolean {
  return PRIVILEGED_ROLE_LITERAL_RE.test(value.trim()) || ROLE_FIELD_RE.test(value);
}

function refuse(surface: Surface, reason: string, key?: string, certain = false): BlockedAuthStateWrite {
  return { blocked: true, surface, ...(key !== undefined && { key }), reason, certain };
}

// ---- Reading source text ----

/** Reads `'to' + 'ken'` as one literal. */
function joinSplitLiterals(code: string): string {
  return code.replace(/(['"`])\s*\+\s*\1/g, '');
}

function endOf(match: RegExpExecArray): number {
  return match.index + match[0].length;
}

/** The source from `start` to the first of the end marks or the bracket that closes around it. */
function expressionAt(script: string, start: number, endMarks = ''): string {
  let depth = 0;
  let quote = '';
  let end = start;
  for (; end < script.length; end++) {
    const character = script[end];
    if (quote) {
      if (character === '\\') end++;
      else if (character === quote) quote = '';
    } else if ('\'"`'.includes(character)) {
      quote = character;
    } else if ('([{'.includes(character)) {
      depth++;
    } else if (')]}'.includes(character)) {
      if (depth === 0) break;
      depth--;
    } else if (depth === 0 && endMarks.includes(character)) {
      break;
    }
  }
  return script.slice(start, end);
}

/** The plain text that a literal at the start of the source stands for, and the source behind it. */
function literalAtStart(source: string): { text: string; rest: string } | null {
  const literal = /^\s*(['"`])((?:\\.|(?!\1)[^\\])*)\1/s.exec(source);
  if (!literal || (literal[1] === '`' && literal[2].includes('${'))) return null;
  return { text: literal[2].replace(/\\(.)/gs, '$1'), rest: source.slice(literal[0].length) };
}

/** Null when the source is anything but one literal. */
function wholeLiteral(source: string): string | null {
  const literal = literalAtStart(source);
  return literal?.rest.trim() === '' ? literal.text : null;
}
