const plain = (text: string): string => text.replace(/\s+/g, ' ').trim();
const lettersAndDigits = (text: string): string => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();

/**
 * Whether a field holds what was typed. Masks may put in their own separators and change the case; but a page that
 * drops a sign, such as the point of "12.50", has changed the meaning.
 */
export function keepsText(typed: string, shown: string): boolean {
  // Masks for telephone numbers begin with the country.
  const value = typed.includes('+') ? shown : shown.replace(/^\+\d{1,3}(?=\D)/, '');
  if (plain(typed) === plain(value)) return true;
  const characters = lettersAndDigits(typed);
  if (characters === '' || characters !== lettersAndDigits(value)) return false;
  const isNumber = !/\p{L}/u.test(typed);
  const signs = (isNumber ? typed.replace(/\s/g, '') : plain(typed)).length - characters.length;
  return plain(value).length - characters.length >= signs;
}

/** Editors turn signs into looks, and may hold more than the text itself. */
export function editorKeepsText(typed: string, value: string): boolean {
  const characters = lettersAndDigits(typed);
  return characters === ''
    ? plain(value).includes(plain(typed))
    : lettersAndDigits(value).includes(characters);
}

/**
 * Whether a field shows what was typed with keys missing or in another order. A part of the text is no such thing: then
 * the rest may have been taken out of the field on purpose.
 */
export function isScrambled(typed: string, shown: string): boolean {
  if (shown === '' || typed.includes(shown)) return false;
  const left = [...typed];
  return [...shown].every(character => {
    const place = left.indexOf(character);
    if (place >= 0) left.splice(place, 1);
    return place >= 0;
  });
}
