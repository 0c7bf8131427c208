// Agents type passwords and keys that they know from their task, and speak of them where they explain a step. The page
// gets all that as it is, and so do the rules that compare what was done. Whatever is stored, shown or logged of a step
// passes through here first.
import { isEmailLike, isPasswordField, writtenText } from '../accounts/testingEmailPolicy.ts';
import { isDistinct, withoutRepeatedPasswords } from '../accounts/typedAccounts.ts';
import type { EnvState, EnvStateMetadata } from '../contracts/browserService.ts';
import { looksLikeSecretValue } from '../plans/verbatimText.ts';
import { readOutline } from '../reading/outline.ts';
import { mentions, textOf } from '../reading/words.ts';
import { mapTexts, REDACTED, SHORTEST_DISTINCT_SECRET, withoutSecret } from '../sinks/hiding.ts';
import { namedSecretsIn, secretsInScript, withoutNamedSecrets } from './namedSecrets.ts';

export interface WrittenStep {
  actionName: string;
  args: Record<string, unknown>;
}

/** What came of the step. While it is on its way, nobody knows. */
type Outcome = Pick<EnvStateMetadata, 'inputType' | 'error'>;

const NO_STEP: WrittenStep = { actionName: '', args: {} };

const MOST_CHARS_OF_NAMES = 100_000;

/** The secrets that one agent has written so far. */
export class WrittenSecrets {
  /** An agent may speak of them again in later steps, and pages repeat them. */
  readonly #earlier = new Set<string>();
  /** The same, and those that may be ordinary words: they are hidden only where a text speaks of a password. */
  readonly #words = new Set<string>();
  /** Typed where everybody may read it: "customer" is also the login. */
  readonly #openly = new Set<string>();
  /** What the page calls its fields, buttons and headings. Who types "password" hides no other "password". */
  #namesOnPage = '';

  /** To be told of each step before the step itself is told on. */
  noteStep(step: WrittenStep, { aiSnapshot = '', snapshotKind, metadata = {} }: EnvState): void {
    const names = readOutline(aiSnapshot).map(({ name }) => name.toLowerCase());
    const known = snapshotKind === 'full' ? '' : this.#namesOnPage;
    this.#namesOnPage = [known, ...names].join('\n').slice(-MOST_CHARS_OF_NAMES);
    // What a field was for that is gone shows when the same is written again.
    const { inputType, error } = metadata;
    const typed = typedSecret(step, { inputType });
    if (!typed) {
      if (!error) this.#openly.add(textOf(writtenText(step.actionName, step.args)));
      return;
    }
    this.noteSecret(typed);
    if (typed.length >= SHORTEST_DISTINCT_SECRET && !this.#openly.has(typed)) this.#earlier.add(typed);
  }

  noteSecret(secret: string): void {
    if (isDistinct(secret)) this.#earlier.add(secret);
    this.#words.add(secret);
  }

  /** A copy of anything that is told, at any depth. The step is the one that it tells of, if there is one. */
  hideIn<Value>(value: Value, step = NO_STEP, outcome?: Outcome): Value {
    const typed = typedSecret(step, outcome);
    const secrets = this.#distinctSecrets(step, typed);
    return mapTexts(withoutNamedSecrets(value), text =>
      text === typed ? REDACTED : withoutRepeatedPasswords(withoutSecrets(text, secrets), this.#words),
    );
  }

  /** Rules read stored outlines as evidence, so what a page says by itself stays, except in its fields. */
  hideInOutline(outline: string, step: WrittenStep, outcome?: Outcome): string {
    const typed = typedSecret(step, outcome);
    const contents = [...this.#earlier, typed].map(secret => `: ${secret}`);
    const withEmptyFields = mapFieldLines(outline, line => {
      const content = contents.find(each => line.endsWith(each));
      return content ? `${line.slice(0, -content.length)}: ${REDACTED}` : line;
    });
    return withoutSecrets(withEmptyFields, this.#distinctSecrets(step, typed));
  }

  /** Those that are no words of the page, the longest first. */
  #distinctSecrets({ actionName, args }: WrittenStep, typed: string | undefined): string[] {
    const texts = Object.values(args).filter(value => typeof value === 'string');
    const secrets = [
      ...this.#earlier,
      ...(typed ? [typed] : []),
      ...texts.flatMap(namedSecretsIn),
      ...(actionName === 'run_js' ? secretsInScript(textOf(args.code)) : []),
    ];
    const names = `${this.#namesOnPage}\n${textOf(args.label).toLowerCase()}`;
    return [...new Set(secrets)]
      .filter(secret => looksLikeSecretValue(secret) || !mentions(names, secret.toLowerCase()))
      .flatMap(secret => [secret, JSON.stringify(secret).slice(1, -1)])
      .sort((one, other) => other.length - one.length);
  }
}

const withoutSecrets = (text: string, secrets: readonly string[]): string =>
  secrets.reduce((rest, secret) => withoutSecret(rest, secret), text);

/** The typed text when it is a secret. Until the page has told what the field is, the agent's own words have to do. */
function typedSecret(
  { actionName, args }: WrittenStep,
  { inputType, error }: Outcome = {},
): string | undefined {
  const text = textOf(writtenText(actionName, args));
  if (text === '') return undefined;
  if (looksLikeSecretValue(text)) return text;
  if (inputType) return isPasswordField({ inputType }) ? text : undefined;
  const { label, intent: matchedLabel } = args;
  const isUnseenField = Boolean(error) && !label;
  const isSecret = isUnseenField || isPasswordField({ label, matchedLabel });
  return isSecret && !isEmailLike(text) ? text : undefined;
}

const FIELD = /^\s*- '?(?:textbox|searchbox|combobox)\b/;

/** The lines of text fields. What one holds may stand in a line below it. */
function mapFieldLines(outline: string, change: (line: string) => string): string {
  let fieldIndent = Number.POSITIVE_INFINITY;
  const lines = outline.split('\n').map(line => {
    const indent = line.search(/\S/);
    if (indent <= fieldIndent) fieldIndent = FIELD.test(line) ? indent : Number.POSITIVE_INFINITY;
    return fieldIndent === Number.POSITIVE_INFINITY ? line : change(line);
  });
  return lines.join('\n');
}
