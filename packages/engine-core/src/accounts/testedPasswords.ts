// A test may want a password tried that the app is to refuse. That one is nobody's.
const REFUSED = new RegExp(
  [
    '(?<!\\p{L})(?:refus|reject|den(?:y|ied)|fail|error|invalid|wrong|abgelehnt|abgewiesen|fehler|falsch|scheiter|erreur|échou|rechaz|falla|inválid|отказ|ошибк)',
    // But "… that the cart is not empty"
    "(?:not|n['’]t|never|no|nicht)(?: \\p{L}+)? (?:work|accept|allow|possible|log|get in|geh|klapp|funktion|fonction|funcion|akzept|möglich|rein)",
    '(?:geht|klappt|funktioniert|marche) (?:nicht|pas)',
  ].join('|'),
  'iu',
);

/** "See that kettle-7 is refused for dana" */
export const isOfRefusal = (text: string, secret: string): boolean =>
  text.split('\n').some(line => line.includes(secret) && REFUSED.test(line));
