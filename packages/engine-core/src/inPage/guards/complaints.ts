// What a page says when it refuses a form. Pages also hold such words all the time ("Locked after three incorrect
// passwords"), so each complaint is new only once, until it has been out of sight.
import { onDocumentChange } from '../domObserver.ts';
import { textOf } from '../elements/names.ts';
import { closest } from '../elements/tree.ts';
import { documentRoots, isInSight } from './find.ts';

const words = (...alternatives: string[]): RegExp => new RegExp(alternatives.join('|'), 'i');

/** Something was wrong with what the form held. */
const REFUSED = words(
  'incorrect|invalid|wrong|reject|denied|fail|unsuccessful|unknown|locked|suspended|not (?:correct|valid|recogni[sz]ed)',
  "(?:n't|n’t|not|no) (?:match|exist|find|found|sign|log|account|user)",
  'falsch|ungültig|fehlgeschlagen|nicht (?:korrekt|richtig|gefunden)|stimm(?:t|en) nicht|gesperrt',
  'erroné|échou|inconnu|inválid|erróne|no coincide|errat|non (?:valid|corrett)|onjuist|ongeldig',
);
/** Something is still missing. */
const ASKED = words(
  'required|please|must|missing|confirm|bitte|erforderlich|muss',
  'veuillez|obligatoire|obligatorio|por favor|verplicht',
);
const ABOUT_CAPTCHA = words('captcha|robot|\\bhuman\\b|security check|turnstile|\\bmensch\\b|humain|humano');
const ABOUT_CREDENTIALS = words(
  'passwor[dt]|passcode|credential|log(?:ged)? ?in|log you in|sign(?:ed)?[ -]?in|sign you in',
  'user ?name|\\buser\\b|\\baccount\\b|kennwort|anmeld|zugangsdaten|benutzer',
  'mot de passe|identifiant|connexion|contraseña|usuario|credencial|senha|credenzial|utente|wachtwoord|gebruiker',
);
/** Rules for new passwords, and faults of the site: neither speaks against the credentials. */
const OTHER_TROUBLE = words(
  'passwords|must|at least|too (?:short|long|weak)|characters|format|mindestens|zeichen',
  'server|network|connection|unavailable|unexpected|went wrong|later|timed? ?-?out|später',
);

const LONGEST_COMPLAINT = 250;
const MOST_COMPLAINTS = 20;

export interface Complaint {
  text: string;
  about: 'captcha' | 'credentials' | 'other';
  isNew: boolean;
}

const known = new Map<Element, string>();

/** All complaints in sight. From then on they are known. */
export function takeComplaints(): Complaint[] {
  return places().flatMap(place => {
    const text = complaintIn(place);
    if (!text) return [];
    const isNew = known.get(place) !== text;
    known.set(place, text);
    return [{ text, about: subjectOf(text), isNew }];
  });
}

/** Where complaints may stand. What a list repeats in every row counts once. */
function places(): Element[] {
  const found = new Map<string, Element>();
  for (const root of documentRoots()) {
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (texts.nextNode() && found.size < MOST_COMPLAINTS) {
      const { data, parentElement } = texts.currentNode as Text;
      if (parentElement && isComplaint(data) && !found.has(data)) {
        found.set(data, paragraphAround(parentElement));
      }
    }
  }
  return [...new Set(found.values())];
}

const isComplaint = (text: string): boolean =>
  text.length <= LONGEST_COMPLAINT && (REFUSED.test(text) || ASKED.test(text));

/** Messages emphasise some of their words. */
const paragraphAround = (element: Element): Element =>
  closest(element, each => !/^(?:inline|contents)/.test(getComputedStyle(each).display)) ?? element;

function complaintIn(place: Element): string | undefined {
  if (place.matches('script, style, template, noscript, option') || !isInSight(place)) return undefined;
  const text = textOf(place, { length: LONGEST_COMPLAINT + 1 });
  return isComplaint(text) ? text : undefined;
}

function subjectOf(text: string): Complaint['about'] {
  if (ABOUT_CAPTCHA.test(text)) return 'captcha';
  const isRefusal = REFUSED.test(text) && ABOUT_CREDENTIALS.test(text);
  return isRefusal && !OTHER_TROUBLE.test(text) ? 'credentials' : 'other';
}

onDocumentChange(() => {
  for (const [place, text] of known) if (complaintIn(place) !== text) known.delete(place);
});
