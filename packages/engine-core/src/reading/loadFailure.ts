// Pages that show a failure in place of their content. Whatever they lack proves nothing.
import { readOutline } from './outline.ts';

/**
 * Nothing ties these phrases to the start or end of a text, so one inside a longer sentence
 * counts. They are written with straight apostrophes and single blanks, and a text must be brought
 * to that form first. A number from 500 to 599 needs a word beside it: "status code 503" matches,
 * a bare "503" does not, nor does "status 5031". Without the "g" flag, no position is carried from
 * one test to the next.
 */
const FAILURES = new RegExp(
  [
    'fail(?:s|ed|ing)? to (?:load|fetch|display|render|retrieve)',
    "(?:could ?n[o']?t|can ?not|can'?t|unable to) (?:be )?(?:load|display|fetch|reach|find|found|retrieve|shown)",
    'error loading|loading (?:error|failed)|load error|(?:re)?load the page|refresh the page',
    'please (?:retry|try again|refresh|reload)|try again (?:later|in a)|went wrong',
    '(?:request|connection) failed|(?:network|connection|server) error|connection (?:lost|timed out)',
    '(?:error|http|status) ?(?:code )?5\\d\\d(?!\\d)|(?<!\\d)5\\d\\d (?:error|response|status|internal)',
    "no internet|you(?:'| a)re offline|error (?:has )?occurred",
    '(?:ist|sind) (?:leider )?(?:ein|etwas) (?:\\p{L}+ )?(?:fehler|schief)|schiefgelaufen|fehler (?:beim laden|aufgetreten)|serverfehler|netzwerkfehler',
    '(?:konnten?|kann) (?:\\p{L}+ ){0,4}nicht (?:geladen|angezeigt|abgerufen|erreicht)|versuchen sie es (?:\\p{L}+ )?(?:erneut|noch ?(?:ein)?mal|später)|keine (?:internet)?verbindung',
    "erreur (?:s'est|est) (?:produite|survenue)|erreur (?:de chargement|du serveur|serveur|réseau)|échec du chargement|pas pu être (?:charg|affich|récup)|impossible (?:de|d') ?(?:charger|afficher|récupérer|joindre)|veuillez réessayer|réessayez|hors ligne|pas de connexion",
    'ha ocurrido un error|se (?:ha producido|produjo) un error|algo (?:ha salido|salió) mal|error (?:al cargar|del servidor|de red)|no se (?:pudo|ha podido) cargar|inténtelo de nuevo|sin conexión',
  ].join('|'),
  'iu',
);

/**
 * Each text of the outline is tested by itself, so a phrase split over two of them is not found.
 * "Can’t  load" becomes "Can't load" before the test. A missing snapshot is read as an empty one.
 */
export const snapshotShowsLoadFailure = (snapshot: string | undefined): boolean =>
  readOutline(snapshot ?? '').some(({ text }) =>
    FAILURES.test(text.replaceAll('’', "'").replace(/\s+/g, ' ')),
  );
