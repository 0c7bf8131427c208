// The few words by which texts deny, miss, show, expect and object, a row for each language. Rules that need them in a
// pattern of their own take a column from here, so that a language is learned in one place.

interface Words {
  /** Denies what stands around it. */
  not: string;
  /** What was there goes, or has gone. */
  vanishes: string;
  /** These deny their subject as well, without any "not". */
  gone: string;
  /** Somebody took it away. */
  removed: string;
  /** It keeps no longer what it had. */
  loses: string;
  /** It is as it was. */
  stays: string;
  /** Behind "is": the subject can be seen. */
  shown: string;
  /** Tells how something ought to be, and not how it is. */
  expected: string;
  /** How things really are follows. */
  but: string;
}

const VOCABULARY: readonly Words[] = [
  {
    not: "no|not|never|none|nothing|neither|nor|nowhere|cannot|without|lack|lacks|lacking|lacked|(?:is|are|was|were|do|does|did|has|have|had|ca|wo|would|should|could|must|need)n['’]?t",
    vanishes: 'disappear\\p{L}*|vanish\\p{L}*',
    gone: 'gone|missing|absent|hidden|invisible',
    removed: 'removed|deleted',
    loses: 'loses?|lost',
    stays: 'stays?|stayed|remains?|remained|still',
    shown: 'shown|displayed|visible|present|there|found|seen|listed|rendered|available',
    expected: 'should|must|would|ought|expect\\p{L}*|suppos\\p{L}*|correct(?:ly)?',
    but: 'but|yet|however|instead(?! of)|actual(?:ly)?',
  },
  {
    not: 'nicht|nichts|kein\\p{L}*|nie|niemals|weder|ohne',
    vanishes: 'verschw[iu]nd\\p{L}*',
    gone: 'fehlt|fehlen|ausgeblendet|unsichtbar',
    removed: 'entfernt|gelöscht',
    loses: 'verlier\\p{L}*|verloren',
    stays: 'bleib(?:t|en)|weiterhin|immer noch',
    shown: 'angezeigt|sichtbar|vorhanden|gefunden|gezeigt|zu sehen',
    expected: 'sollten?|müssten?|erwart\\p{L}*|richtig\\p{L}*',
    but: 'aber|sondern|stattdessen|tatsächlich',
  },
  {
    not: "pas|aucune?s?|jamais|rien|sans|n['’]\\p{L}+\\splus|ne\\s[\\p{L}'’]+\\splus",
    vanishes: 'dispar\\p{L}*',
    gone: 'manqu\\p{L}*',
    removed: 'supprimée?s?|retirée?s?',
    loses: 'perd|perdue?s?',
    stays: 'reste(?:nt)?|toujours|encore',
    shown: 'affichée?s?|visibles?|présente?s?|trouvée?s?',
    expected: 'devrai(?:t|ent)|attendue?s?',
    but: 'mais',
  },
  {
    not: 'ningun[ao]?s?|ningún|nunca|jamás|nada|sin',
    vanishes: 'desaparec\\p{L}*',
    gone: 'faltan?',
    removed: 'eliminad[ao]s?|borrad[ao]s?',
    loses: 'pierden?|perdid[ao]s?',
    stays: 'sigue[n]?|permanecen?|queda|todav[íi]a',
    shown: 'encontrad[ao]s?|mostrad[ao]s?',
    expected: 'deber[íi]an?|esperad[ao]s?',
    but: 'pero|sino',
  },
  {
    not: 'не|нет|ни|без',
    vanishes: 'исчез\\p{L}*|пропал\\p{L}*',
    gone: 'отсутству\\p{L}*',
    removed: 'удал[её]н\\p{L}*',
    loses: 'потерян\\p{L}*',
    stays: 'оста[её]тся|остались|остаются',
    shown: 'показан\\p{L}*|отображ\\p{L}*|видн\\p{L}*',
    expected: 'ожида\\p{L}*|долж\\p{L}*',
    but: 'но|однако',
  },
];

/** All languages' words of one kind, for use inside a larger pattern. */
export const wordsFor = (kind: keyof Words): string => VOCABULARY.map(row => row[kind]).join('|');
