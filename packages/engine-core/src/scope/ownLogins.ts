// Some apps open their login by a link, and no phone tells whose page it is. The user can: agents ask in these words, and the
// answer stands among the project's notes from then on.

/** Nothing where a link has no name, so that nobody could tell which one is meant. */
export function loginBehind(links: readonly string[], app: string): string | undefined {
  const names = links.map(name => name.replace(/["\s]+/g, ' ').trim());
  const way = names.join(' › ');
  return names.length === 0 || names.includes('') || way.length > MOST_CHARS
    ? undefined
    : `the login behind "${way}" in ${app}`;
}
const MOST_CHARS = 200;

/** Of the whole app, where others have named it. */
export const loginOfApp = (app: string): string => `the login of the phone app ${app}`;

/** Models like to set the name of an app off. */
export const loginsNamedIn = (text: string): string[] =>
  text
    .match(/the login (?:behind "[^"\n]+" in|of the phone app) [`*"]*\w[\w.-]*\w/gi)
    ?.map(login => login.replace(/^T/, 't').replace(/ [`*"]+(?=\S+$)/, ' ')) ?? [];

export const noteOnLogin = (login: string): string => `${login.replace(/^t/, 'T')} is the app's own.`;

/** On the web, its address tells which sign-in is meant. */
export const noteOnSignIn = (host: string): string => `The app signs in at ${host}.`;
