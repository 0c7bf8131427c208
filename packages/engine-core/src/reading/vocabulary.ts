// The few words by which texts deny, miss, show, expect and object, a row for each language. Rules that need them in a
// pattern of their own take a column from here, so that a language is learned in one place.

interface Words {
  /** Denies what stands around it. */
  not: string;
  /** Denies its subject without any "not". */
  gone: string;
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
    gone: 'disappear\\p{L}*|vanish\\p{L}*|gone|missing|absent|hidden|invisible',
    shown: 'shown|displayed|visible|present|there|found|seen|listed|rendered|available',
    expected: 'should|must|would|ought|expect\\p{L}*|suppos\\p{L}*|correct(?:ly)?',
    but: 'but|yet|however|instead(?! of)|actual(?:ly)?',
  },
  {
    not: 'nicht|nichts|kein\\p{L}*|nie|niemals|weder|ohne',
    gone: 'verschw[iu]nd\\p{L}*|fehlt|fehlen|ausgeblendet|unsichtbar',
    shown: 'angezeigt|sichtbar|vorhanden|gefunden|gezeigt|zu sehen',
    expected: 'sollten?|müssten?|erwart\\p{L}*|richtig\\p{L}*',
    but: 'aber|sondern|stattdessen|tatsächlich',
  },
  {
    not: "pas|aucune?s?|jamais|rien|sans|n['’]\\p{L}+\\splus|ne\\s[\\p{L}'’]+\\splus",
    gone: 'dispar\\p{L}*|manqu\\p{L}*',
    shown: 'affichée?s?|visibles?|présente?s?|trouvée?s?',
    expected: 'devrai(?:t|ent)|attendue?s?',
    but: 'mais',
  },
  {
    not: 'ningun[ao]?s?|ningún|nunca|jamás|nada|sin',
    gone: 'desaparec\\p{L}*|faltan?',
    shown: 'encontrad[ao]s?|mostrad[ao]s?',
    expected: 'deber[íi]an?|esperad[ao]s?',
    but: 'pero|sino',
  },
  {
    not: 'не|нет|ни|без',
    gone: 'исчез\\p{L}*|пропал\\p{L}*|отсутству\\p{L}*',
    shown: 'показан\\p{L}*|отображ\\p{L}*|видн\\p{L}*',
    expected: 'ожида\\p{L}*|долж\\p{L}*',
    but: 'но|однако',
  },
];

/** All languages' words of one kind, for use inside a larger pattern. */
export const wordsFor = (kind: keyof Words): string => VOCABULARY.map(row => row[kind]).join('|');
