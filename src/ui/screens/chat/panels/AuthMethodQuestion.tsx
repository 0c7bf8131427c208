/*
 * Lets the user choose how the agent signs in, and asks for an account only if they want to give
 * one. It keeps no state: the choice comes in from the owner, and each click or keystroke hands a
 * whole new choice back through `onChange`. The owner asks `isAuthChoiceComplete` before it lets
 * the user go on.
 */
import { Input } from '../../../kit/Input.tsx';
import styles from './AuthMethodQuestion.module.css';
import { SuggestionRow } from './SuggestionRow.tsx';
import type { AuthChoice, AuthChoiceQuestion } from './suggestions.ts';

/**
 * The order counts: the number on each row is its place here plus one.
 */
const METHODS: readonly { key: AuthChoice['authMethod']; title: string; description: string }[] = [
  {
    key: 'autonomous',
    title: 'Let the agent use its own test account',
    description: 'Agent will create a testing account on its own.',
  },
  {
    key: 'creds',
    title: "I'll provide credentials",
    description: 'Agent logs in using provided credentials.',
  },
  { key: 'skip', title: 'Skip sign in / sign up', description: 'Skip sign up and login.' },
];

/**
 * Only `creds` needs both fields, and blanks do not fill one. Trimming serves the check alone; the
 * choice keeps what was typed.
 */
export const isAuthChoiceComplete = ({ authMethod, email, password }: AuthChoice): boolean =>
  authMethod !== 'creds' || (email.trim() !== '' && password.trim() !== '');

/**
 * Spreading the old choice keeps a typed email and password while the user tries another method.
 */
export function AuthMethodQuestion({ nameLabel, secretLabel, choice, onChange }: AuthChoiceQuestion) {
  return (
    <>
      {METHODS.map(({ key, title, description }, index) => (
        <SuggestionRow
          key={key}
          index={index + 1}
          label={title}
          description={description}
          active={key === choice.authMethod}
          onClick={() => onChange({ ...choice, authMethod: key })}
        />
      ))}
      {choice.authMethod === 'creds' && (
        <div className={styles.account}>
          <Input
            aria-label={nameLabel}
            placeholder={nameLabel}
            autoComplete="off"
            spellCheck={false}
            value={choice.email}
            onChange={event => onChange({ ...choice, email: event.target.value })}
          />
          <Input
            type="password"
            aria-label={secretLabel}
            placeholder={secretLabel}
            autoComplete="new-password"
            value={choice.password}
            onChange={event => onChange({ ...choice, password: event.target.value })}
          />
        </div>
      )}
    </>
  );
}
