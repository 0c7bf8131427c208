import { MEMORY_CATEGORIES, type ProjectMemoryItem } from '@zorvanta/shared-types';
import { isFurtherPassword, loginOf } from '../accounts/projectCredentials.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { section } from './section.ts';

type MemoryItem = Pick<ProjectMemoryItem, 'text' | 'category'>;

/** What the project remembers, one line a fact. Empty when there is nothing. */
export function buildGroupedMemorySection(items: readonly MemoryItem[]): string {
  return Object.entries(MEMORY_CATEGORIES)
    .map(([category, name]) => {
      const facts = items.filter(item => categoryOf(item) === category);
      if (facts.length === 0) return '';
      return `\n**${name}**:\n${facts.map(({ text }) => `- ${text}\n`).join('')}`;
    })
    .join('');
}

/** A stored fact is never lost for a category that this version does not know. */
const categoryOf = ({ category }: MemoryItem): string =>
  category && Object.hasOwn(MEMORY_CATEGORIES, category) ? category : 'general';

/** The tool that types a stored secret on the session's platform. */
export type CredentialTool = 'type_project_credential_at' | 'mobile_type_credential';

export const credentialToolName = (isMobile: boolean): CredentialTool =>
  isMobile ? 'mobile_type_credential' : 'type_project_credential_at';

/** Names accounts without their secrets. Tests leave dozens of further passwords, which are explained once. */
export function describeCredentials(accounts: readonly CredentialSummary[], tool: CredentialTool): string[] {
  const isOther = (account: CredentialSummary) => isFurtherPassword(account) && loginOf(account) !== '';
  const lines = accounts.map(account => {
    const login = loginOf(account);
    const signIn = login && `sign in as "${login}", and `;
    const line = `Credential "${account.name}": ${signIn}enter its secret with ${tool}`;
    return isOther(account) ? `${line} (another password of that account)` : line;
  });
  return accounts.some(isOther) ? [...lines, OTHER_PASSWORDS] : lines;
}

const OTHER_PASSWORDS =
  'Another password of an account may hold at another address, or a test has set it, or is to. Use it where that account has no other, or its other one is refused, and tell which of them worked. Never try more than two of them, or the account gets locked. If the refused one itself is to be tested, its refusal is the result';

const HOLDS =
  'What a note forbids holds at the address that it names, or else everywhere, until the user takes it back. The latest stands first.';

/** What the project knows. Empty when there is nothing. */
export function buildProjectMemorySection(
  items: readonly MemoryItem[],
  credentials: readonly CredentialSummary[],
  tool: CredentialTool,
): string {
  const facts = buildGroupedMemorySection(items);
  const accounts = describeCredentials(credentials, tool).map(line => `- ${line}`);
  return facts || accounts.length > 0
    ? section('PROJECT MEMORY', ...accounts, facts !== '' && `${HOLDS}\n${facts.trim()}`)
    : '';
}
