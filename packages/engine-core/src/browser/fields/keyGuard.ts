import type { Frame, Page } from 'playwright-core';
import type { KeyReport } from '../../inPage/fields/keyGuard.ts';
import { inOneLine } from '../guards/quote.ts';
import { TimeLimitError, withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { FocusedField } from './focusedField.ts';

const ANSWER_LIMIT_MS = 1000;

/** Sees to it that the keys of one text reach no document but that of its field, and there no other field. */
export class KeyGuard {
  private readonly field: FocusedField;
  /** The other documents of the page. */
  private readonly others: Frame[];

  private constructor(field: FocusedField, others: Frame[]) {
    this.field = field;
    this.others = others;
  }

  static async over(page: Page, field: FocusedField): Promise<KeyGuard> {
    const others = page.frames().filter(frame => frame !== field.frame);
    const [, ...answers] = await Promise.all([
      askPage(field.frame, 'guardKeys', true),
      ...others.map(frame =>
        withLimit('key guard', ANSWER_LIMIT_MS, askPage(frame, 'guardKeys', false)).then(
          () => true,
          () => false,
        ),
      ),
    ]);
    return new KeyGuard(
      field,
      others.filter((_, index) => answers[index]),
    );
  }

  holdsFocus = (): Promise<boolean> => askPage(this.field.frame, 'holdsFocus');

  /** No field when the input led to another document. */
  async report(): Promise<KeyReport> {
    const [own, ...others] = await Promise.all([
      askPage(this.field.frame, 'reportKeys').catch(passTimeLimit),
      ...this.others.map(frame =>
        withLimit('key guard', ANSWER_LIMIT_MS, askPage(frame, 'reportKeys')).catch(() => undefined),
      ),
    ]);
    const strayedTo = [own, ...others].find(each => each?.strayedTo)?.strayedTo;
    return { field: own?.field, strayedTo };
  }

  /** Nobody waits for it: whatever is asked of the page next comes after it. */
  end(): void {
    for (const frame of [this.field.frame, ...this.others]) askPage(frame, 'endKeyGuard').catch(() => {});
  }
}

export function explainStraying({ name }: FocusedField, to: string, what: string): string {
  const field = name ? `"${inOneLine(name)}"` : 'the field';
  return `${to} took the focus away from ${field}, so ${what} did not arrive there as a whole. Nothing went elsewhere. Look what the field holds, and write it again.`;
}

/** Any other failure only says that the document has gone. */
function passTimeLimit(error: unknown): undefined {
  if (error instanceof TimeLimitError) throw error;
}
