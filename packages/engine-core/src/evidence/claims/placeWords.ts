// The words by which a claim names a kind of place or control, whatever the page calls it.
import { wordsOnly } from '../../reading/words.ts';

export const NAMES_LIST =
  /\blists?\b|table|grid|calendar|results?|inbox|board|column|folder|overview|history|liste|tabelle|kalender|ergebnis|ordner|posteingang|spalte|übersicht|verlauf|tableau|calendrier|résultats?|dossier|colonne|lista|tabla|calendario|resultados?|bandeja|carpeta|columna|historial/iu;
export const NAMES_NAVIGATION =
  /\bmenu|navigation|side ?bar|header|footer|toolbar|seitenleiste|kopfzeile|fußzeile|menü|barre|pied|men[úu]|barra/iu;
export const NAMES_FIELD =
  /\b(?:fields?|inputs?|box|\p{L}*feld(?:er)?|eingaben?|champs?|campos?)\b|пол[ея]|πεδί|欄|栏|框|입력/iu;
export const NAMES_CONTROL =
  /\b(?:buttons?|links?|tabs?|icons?|options?|checkbox(?:es)?|menu items?)\b|schaltfläche|knopf|bouton|lien|onglet|botón|enlace|pestaña/iu;

/** Whether a claim names the place by a word of its title. */
export function sharesTitle(clause: string, title: string): boolean {
  const said = ` ${wordsOnly(clause)} `;
  return wordsOnly(title)
    .split(' ')
    .some(word => word.length > 3 && !NAMES_LIST.test(word) && said.includes(` ${word} `));
}
