/** What is told of an issue that an agent is to test again. */
interface IssueToRetest {
  id: string;
  title: string;
  steps: readonly string[];
  /** Where it was found. */
  url?: string;
}

const MARK = /^\[retest:\S+\]\s*/;

/** The text that makes the lead agent test an issue again. Its mark is not for people. */
export function retestRequest({ id, title, steps: [first = ''], url = '' }: IssueToRetest): string {
  const address = firstAddress(first) || url;
  const name = title.includes('"') ? title : `"${title}"`;
  return `[retest:${id}] Re-test issue ${name}${address && ` at ${address}`}`;
}

export const isRetestRequest = (text: string): boolean => MARK.test(text);

export const withoutRetestMark = (text: string): string => text.replace(MARK, '');

export const firstAddress = (text: string): string => text.match(/https?:\/\/\S+/)?.[0] ?? '';
