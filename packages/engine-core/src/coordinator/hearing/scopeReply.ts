// Whether a reply to a scope card approves it. Only plain words and the card's own are understood here; the rest is for a model.
import { areaLabelKey } from '../project/areaNames.ts';

const APPROVAL_WORDS = new Set(
  'ahead all and approved approve areas area confirm do everything found go good great it lgtm looks of ok okay on proceed run scope sounds sure test testing tests the them these yes you аппрув апрув'.split(
    ' ',
  ),
);

/** It says nothing else. The names of areas may hold any word, and so may what the card adds. */
export function approvesScope(text: string): boolean {
  const { sentence, areaNames } = readReply(text);
  const words = sentence.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const isEmpty = words.length + areaNames.length === 0;
  return !isEmpty && !sentence.includes('?') && words.every(word => APPROVAL_WORDS.has(word));
}

/** Lower-cased names of the only areas that the reply wants; null when it names none. */
export function extractScopeApprovalAreaNames(text: string): Set<string> | null {
  const names = readReply(text).areaNames.map(name => name.toLowerCase());
  return names.length > 0 ? new Set(names) : null;
}

/** What the card puts behind the approval: stored accounts, an address, and how to get into areas behind a login. */
const CARD_DETAILS = /\s*\b(?:Credentials provided|Test email|Auth method):.*/s;
/** A dot within a name, as in "Node.js", does not end the list. */
const AREA_LIST = /\b(?:test only|only test) these areas:[^\S\n]*(.*?)(?:\.(?=\s|$)|$)/im;

function readReply(text: string): { sentence: string; areaNames: string[] } {
  const reply = text.replace(CARD_DETAILS, '').trim();
  const [list = '', names = ''] = AREA_LIST.exec(reply) ?? [];
  return {
    sentence: reply.replace(list, '').trim(),
    areaNames: names
      .split(/[,;]/)
      .map(name => name.trim())
      .filter(name => areaLabelKey(name)),
  };
}

// ---- How to get into areas behind a login

/** "login": with the user's account and no other. "register": agents create their own. "skip": not at all. */
export type AuthMethod = 'login' | 'register' | 'skip';

export function readAuthMethod(text: string): AuthMethod | undefined {
  const [, mode = ''] = /\bAuth method:\s*(Mode A|Mode B|SKIP)\b/i.exec(text) ?? [];
  return ({ 'mode a': 'login', 'mode b': 'register', skip: 'skip' } as const)[mode.toLowerCase()];
}
