import { MEMORY_CATEGORIES, type ProjectMemoryItem } from '@zorvanta/shared-types';
import { isFurtherPassword, withoutNumber } from '../accounts/projectCredentials.ts';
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

/** Names an account without its secret. */
export function describeCredential({ name, login }: CredentialSummary, tool: CredentialTool): string {
  const identity = typeof login === 'string' ? login.trim() : '';
  const line = `Credential "${name}": sign in as "${identity || withoutNumber(name)}", and enter its secret with ${tool}`;
  return isFurtherPassword({ name, login })
    ? `${line}. A test has set this password, or is to: use it where that account has no other, or its other one is refused`
    : line;
}

const HOLDS =
  'What a note forbids holds at the address that it names, or else everywhere, until the user takes it back. The latest stands first.';

/** What the project knows. Empty when there is nothing. */
export function buildProjectMemorySection(
  items: readonly MemoryItem[],
  credentials: readonly CredentialSummary[],
  tool: CredentialTool,
): string {
  const facts = buildGroupedMemorySection(items);
  const accounts = credentials.map(credential => `- ${describeCredential(credential, tool)}`);
  return facts || accounts.length > 0
    ? section('PROJECT MEMORY', ...accounts, facts !== '' && `${HOLDS}\n${facts.trim()}`)
    : '';
}
