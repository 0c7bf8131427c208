// Whether a control is in the very state that a check speaks of, as in: The box "Milk" is ticked. Goes by what the page
// itself says of its controls. Longer sentences may speak of them and want something else, so they are left to a judge.
import { citationSubstantiates } from '../../reading/citations.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { wordsOnly } from '../../reading/words.ts';
import { readControls } from '../evidence/pageControls.ts';

const NOW = '(?: (?:now|still|already|jetzt|noch|schon|encore|déjà|ya))*';
/** What a check says of a control, without its name. */
const SAYS = new RegExp(
  [
    '^(?:\\p{L}+ ){0,2}?(?:(?<no>no )?(?:is|are|has been|have been|ist|sind|wurden?|(?:n )?est|está)',
    `${NOW}(?<not> (?:not|nicht|pas))?${NOW} `,
    '(?:(?<on>(?:(?:turned|switched) )?on|checked|ticked|selected|chosen|(?:an|ab)gehakt|ausgewählt|eingeschaltet|cochée?|sélectionnée?|marcad[ao]|seleccionad[ao])',
    '|(?<off>(?:(?:turned|switched) )?off|unchecked|unticked|ausgeschaltet|décochée?|desmarcad[ao])',
    '|(?<dead>disabled|gr[ae]yed out|deaktiviert|ausgegraut|désactivée?|deshabilitad[ao]|desactivad[ao])',
    `|(?<usable>enabled|clickable))|can${NOW} be (?<used>clicked|pressed|used))${NOW}$`,
  ].join(''),
  'u',
);

/** Whether they are on is always said, while one of these is only chosen in place of another. */
const SWITCH = /^(?:checkbox|switch|menuitemcheckbox)$/;
const CHOICE = /^(?:radio|option|tab|menuitemradio)$/;

/** The control as it is, in words; nothing when it is as the check says, or when that is in doubt. */
export function contradictingState(outline: string, check: string): string | undefined {
  const state = readState(outline, check);
  return state === 'as said' ? undefined : state?.told;
}

/** Whether the page bears out all that the check says. */
export const hasStateOf = (outline: string, check: string): boolean =>
  readState(outline, check) === 'as said';

function readState(outline: string, check: string): 'as said' | { told: string } | undefined {
  const { controls: nodes } = readControls(outline);
  const [control, other] = controlsNamedIn(check, nodes);
  // Of two with one name, nobody knows which is meant.
  if (!control || other) return undefined;
  const rest = ` ${wordsOnly(check.replace(/n['’]t(?!\p{L})/giu, ' not'))} `.replace(
    ` ${wordsOnly(control.name)} `,
    ' ',
  );
  const { on, off, dead, usable, used, no, not } = SAYS.exec(rest.trim())?.groups ?? {};
  const isDenied = Boolean(no ?? not);
  const isDisabled = control.states.includes('disabled');
  // Some only look as if they were, and have to be looked at.
  if (dead && !isDenied) return isDisabled ? 'as said' : undefined;
  if (usable ?? used ?? dead) {
    if (isDenied && !dead) return undefined;
    return isDisabled ? told(control, 'disabled') : 'as said';
  }
  if (!(on ?? off)) return undefined;
  const wantsOn = Boolean(on) !== isDenied;
  if (isOn(control)) return wantsOn ? 'as said' : told(control, 'on');
  const isTold =
    SWITCH.test(control.role) ||
    (CHOICE.test(control.role) && nodes.some(node => node.role === control.role && isOn(node)));
  if (!isTold) return undefined;
  return wantsOn ? told(control, 'not on') : 'as said';
}

const isOn = ({ states }: OutlineNode): boolean =>
  states.some(state => /^(?:checked|selected|pressed)$/.test(state));

const told = ({ role, name }: OutlineNode, state: string): { told: string } => ({
  told: `the page shows the ${role} "${name}" as ${state}`,
});

/** Of "Save" and "Save as draft" the one that says more. */
function controlsNamedIn(check: string, nodes: readonly OutlineNode[]): OutlineNode[] {
  const said = check.toLowerCase();
  const named = nodes.filter(
    ({ name }) =>
      name.length > 1 &&
      // Long pages have thousands of controls, and to read each word by word takes too long.
      said.includes(name.toLowerCase()) &&
      citationSubstantiates(check, name),
  );
  return named.filter(
    ({ name }) => !named.some(other => other.name !== name && citationSubstantiates(other.name, name)),
  );
}
