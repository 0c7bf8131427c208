// A model for tests and for the stand, which understands the plainest sentences: "Sign in as dana with password kettle".

/** With which the question for the secrets of a message begins. */
export const READING = 'Users write to an agent that tests their web or mobile app. List the secrets';

const VALUE = String.raw`(?:["“„«]\s?(?<quoted>[^”»\n]+?)\s?(?:[”»]|"(?!\w))|(?<plain>⟨\d+⟩|[^\s,;."⟨\[]+(?=[,;.]|$| (?:and|und|et|y) )|(?<=/ ?)[^\s,;."⟨\[]+))`;
const LABELLED = String.raw`(?:pass\w*|pw|kennwort|mot de passe|contraseña|api key)(?: is| for \S+ is)?[\s:]+`;
const PAIRED = String.raw`(?:[^\s/]+@[^\s/]+|(?<=\b(?:as|auth:|auth is) )\S+)(?: and| with| ?/|,) ?|^\w+ / `;
const TOLD = new RegExp(`(?<label>${LABELLED}|${PAIRED})${VALUE}`, 'gim');
const LOGIN =
  /[^\s:,]+@[^\s:,/]+|^\w+(?= \/)|(?<=\b(?:as|user:|identifiant :|como|auth:|auth is|password for) )[\w⟨⟩]+/gi;

/** The secrets of a message, as the question for them wants them told. */
export function readPlainly(prompt: string) {
  const start = prompt.lastIndexOf('Message:\n');
  const message = prompt.slice(start).replace('Message:\n', '').replace(/[*`]/g, '').trim();
  const [, asked] = /password for (\w+)/.exec(prompt.slice(0, start)) ?? [];
  if (asked && /^\S+$/.test(message)) return [{ secret: message, is: 'password', whose: asked }];
  return Array.from(message.matchAll(TOLD), ({ index, groups: { label = '', quoted, plain } = {} }) => {
    const before = message.slice(0, index + label.length);
    const isBasic = /basic auth/i.test(before);
    return {
      secret: quoted ?? plain,
      before: label,
      is: /api key/i.test(label) ? 'key' : isBasic ? 'basic_auth' : 'password',
      whose: before.match(LOGIN)?.at(-1) ?? '',
    };
  });
}
