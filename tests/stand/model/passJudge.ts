// A scripted judge of passes. For each check he finds the line of its pages that has most in common with it. Where the question
// says that something is nowhere, he finds none, and what has failed he believes. He understands no more: what contradicts a check, a test has to tell him.

export interface AskedCheck {
  /** Its number in the question. */
  check: number;
  /** All that the question says of it. */
  text: string;
  isAction: boolean;
  /** What its own pages show. */
  lines: string[];
}

export interface Said {
  check: number;
  line?: string;
  reason?: string;
  verdict?: string;
}

/** What he returns. Of some checks, `tell` knows better. */
export function comparePages(
  question: string,
  tell: (asked: AskedCheck) => Omit<Said, 'check'> | undefined = () => undefined,
) {
  const answers = checksIn(question).map(asked => ({
    check: asked.check,
    ...{ line: '', reason: '' },
    ...(tell(asked) ?? nearestTo(asked)),
  }));
  return { answers, error: '' };
}

export function checksIn(question: string): AskedCheck[] {
  const [records = '', checks] = question.split(/\n<\/?checks>\n/);
  if (!checks) return [];
  const pages = new Map(
    Array.from(records.matchAll(/<page number="(\d+)">\n(.*?)\n<\/page>/gs), ([, number, text]) => [
      Number(number),
      text!.split('\n'),
    ]),
  );
  const linesOf = (number: number): string[] => {
    const lines = pages.get(number) ?? [];
    const [, other] = /^The same (?:text )?as (?:on )?page (\d+)/m.exec(lines.join('\n')) ?? [];
    return other ? [...lines, ...linesOf(Number(other))] : lines;
  };
  return checks.split(/\n(?=\d+\. \()/).map(text => {
    const [, place = ''] = /^\d+\. \(([^)]*)/.exec(text) ?? [];
    const [own = ''] = place.split(/, (?:and page|the same as before)/);
    return {
      check: Number.parseInt(text, 10),
      text,
      isAction: place.startsWith('an action'),
      lines: Array.from(own.matchAll(/page (\d+)/g), ([, number]) => linesOf(Number(number))).flat(),
    };
  });
}

const wordsIn = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

function nearestTo({ text, isAction, lines }: AskedCheck): Omit<Said, 'check'> {
  if (/^\d+\. \([^)]*failed already/.test(text)) return { verdict: 'contradicted' };
  const picture = lines.findLast(line => line.startsWith('Shown by picture'));
  if (text.includes('only a picture can show it') && picture) return { line: picture, verdict: 'holds' };
  const isNowhere = /no page of this step shows|only a picture can show it/.test(text);
  const wanted = new Set(wordsIn(text.replace(/^\d+\. \([^)]*\) /, '')));
  const common = (line: string) => new Set(wordsIn(line).filter(word => wanted.has(word))).size;
  const most = Math.max(...lines.map(common));
  const line = lines.findLast(each => common(each) === most && wordsIn(each).length > 0);
  if (line && !isNowhere) return { line, verdict: 'holds' };
  return isAction ? { verdict: 'holds' } : { reason: 'No page tells it', verdict: 'unknown' };
}
