import { now } from '../changes/time.ts';
import { takeComplaints } from './complaints.ts';
import { findAll, isInSight } from './find.ts';

/** Pages let people look at what they typed, by turning the field into an ordinary one. */
const SECRET_FIELD = 'input[type=password], input[autocomplete=current-password], input[name*=passw i]';
/** Keys that follow each other faster belong to one input. */
const NEW_INPUT_AFTER_MS = 1000;

export interface SignIn {
  /** A secret stands in its field. */
  isFilled: boolean;
  /** When somebody last wrote into such a field of this document. */
  editedAt: number | undefined;
}

let editedAt: number | undefined;

/** A form that asks for one secret. Two are asked of those who register or change theirs. */
export function findSignIn(): SignIn | undefined {
  const fields = findAll<HTMLInputElement>(SECRET_FIELD).filter(isInSight);
  const field = fields.find(({ form }) => fields.filter(each => each.form === form).length === 1);
  return field && { isFilled: field.value !== '', editedAt };
}

addEventListener(
  'input',
  event => {
    const [field] = event.composedPath();
    if (!event.isTrusted || !(field instanceof HTMLInputElement) || !field.matches(SECRET_FIELD)) return;
    // What the page says by now is no answer to what is being typed.
    if (now() - (editedAt ?? Number.NEGATIVE_INFINITY) > NEW_INPUT_AFTER_MS) takeComplaints();
    editedAt = now();
  },
  true,
);
