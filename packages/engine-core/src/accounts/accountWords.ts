// The words by which people tell somebody an account, a row for each language, so that a language is learned in one place.
// All of them are insides of patterns.

interface Words {
  password: string;
  /** Belongs to a program and to no login. */
  key: string;
  user: string;
  /** May be anybody's, or a thing's. */
  name: string;
  /** Names both halves at once. */
  account: string;
  signIn: string;
  is: string;
  with: string;
  as: string;
  of: string;
  to: string;
  and: string;
  the: string;
  /** Right behind "password" it goes on talking of passwords: "password field", "the password must …". */
  talk: string;
  /** What a password or its field is like: "wrong", "encrypted", "a string". */
  state: string;
  /** The same, by its ending alone: "encrypted". It may be a password all the same: "unsinkable". */
  described: string;
}

const LANGUAGES: readonly Partial<Words>[] = [
  {
    password:
      'pass(?:word|code|phrase|wd)s?|pass(?= ?=|"|[,;|\\t]\\S|$)|(?<=[,;|\\t])pass(?=\\s*\\n)|code ?word|(?:magic|secret) word|(?:access|door|entry) code|pas+(?:w(?:or|ro|r)|owr)d|pwd?|pin(?: code)?s?|pass(?<=(?:(?:user|(?:log|sign) ?in|account|@)[^\\n]{0,80}[\\s/(]|my |the )pass)(?!\\s(?:or|and|if))|p(?<=u ?[:=] ?[^\\s]{1,80}[\\s,;]{1,3}p)(?= ?[:=])',
    key: '(?:api|access|auth|secret)[ _-]?(?:key|token)|(?:bearer |jwt )?token|secret',
    user: 'u(?= ?[:=] ?[^\\s]{1,80}[\\s,;]{1,3}p ?[:=])|users?|user[ _-]?(?:name|id)|e-?mail(?: address)?',
    name: 'name|id',
    account:
      '(?:login |access |user )?credentials?|creds|(?:basic )?auth(?:orization)?|(?:login|sign-?in) (?:data|details|info)|(?:(?:test|demo|user) )?accounts?',
    // "Log in with Google"
    signIn:
      'log(?:s|ging)?[ -]?(?:in(?:to)?|on(?:to)?)|sign(?:s|ing)?[ -]?(?:in|on)|get(?:s|ting)? in(?:to)?|lets? (?:me|you|us) in|enter(?= with)|login name|authenticat(?:e|ion)|google|facebook|apple|github|microsoft|sso|saml',
    is: "is (?:called|named)|is|it['’]s|being|should be|ha[sd] been|are|was|would be|reads|as follows",
    with: 'with|using|use|enter|type|take|try',
    as: 'as',
    of: 'for|of',
    to: 'to|into',
    and: 'and|plus|&',
    the: 'the|an?|whose|my|your|our|his|her|its|their|this|these|following|test',
    talk: [
      'fields?|resets?|resetting|chang(?:es?|ed|ing)|pages?|forms?|inputs?|box(?:es)?|strength|polic(?:y|ies)|rules?|requirements?|managers?|recovery|links?|mails?|hints?|lists?|docs|flows?|features?|options?|minimum|maximum|characters?|digits?|letters?',
      'confirm(?:ation)?|protect(?:ion|ed)|length|validation|visibility|toggle|icon|labels?|placeholder|prompt|dialog|screens?|steps?|tests?|checks?|generator|history|expiry|meter|errors?|messages?',
      'forgot|or|in|on|off|now|at|from|without|when|if|after|before|while|that|which|who|than|because|so|then|not|no|it|i|we|you|they|he|she',
      'must|should|shall|can(?:not)?|could|may|might|will|would|do(?:es)?|did|ha[sd]|have|needs?|gets?|got|works?|fails?',
      'chrome|firefox|safari|edge|here|too|still|also|only|always|never|again|once|twice|correctly|please|thanks|yes|none|any|both|skip|stop|cancel|continue|done|ready',
    ].join('|'),
    state:
      'wrong|right|correct|incorrect|invalid|valid|(?:in)?active|empty|blank|mandatory|optional|unique|string|text|current|actual|temporary|initial|hidden|shown|weak|strong|long|short|missing|forgotten|lost|known|unknown|same|different|old|new|random|secure|safe|okay|ok|fine|there|back|working|gone|broken|sent|kept',
    described: '\\p{L}{3,}(?:ed|ible|able|less)',
  },
  {
    password: 'passw(?:ort|örter)|kennw(?:ort|örter)|zugangscode|geheimzahl|zauberwort|losung(?:swort)?',
    key: '(?:api-?|zugangs)schlüssel',
    user: '(?:be|test)?nutzer(?:in|name)?|test-?user|e-?mail-?adresse|anmeldename',
    account:
      '(?:zugangs|anmelde|login)-?daten|(?:test-?)?(?:kont(?:o|en)|accounts?|zug[aä]ng(?:e|en)?)|anmeldung|daten zum (?:einloggen|anmelden)',
    signIn:
      '(?:ein|an)(?:zu)?(?:loggen|melden)|(?:he|hi)?r?ein(?:zu)?kommen|rein|(?:melde|logge?) (?:dich|euch)',
    is: 'ist|sind|wurde|lautet|lauten|war|hei(?:ß|ss)t|wie folgt',
    with: 'mit|nutze|verwende|benutze|nimm',
    as: 'als',
    of: 'für|vo[nm]',
    to: 'zu[mr]?|auf|in|dazu|dafür',
    and: 'und|sowie',
    the: 'der|die|das|dem|den|des|eine?[mnr]?|meine?[mnr]?|deine?[mnr]?|seine?[mnr]?|ihre?[mnr]?|dessen|deren|folgende[mnrs]?',
    talk: 'feld(?:er)?|vergessen|zurücksetzen|ändern|oder|im|am|nach|vor|bei|ohne|wenn|dass|nicht|kein\\p{L}*|es|man|ich|wir|muss|müssen|soll(?:te|en)?|darf|kann|wird|werden|hat|haben|noch|schon|mindestens|bitte|ein|an|aus|ja|nein|weiter|fertig|egal|zeichen',
    state:
      'falsch\\p{L}*|richtig\\p{L}*|(?:in)?aktiv|ungültig\\p{L}*|leer\\p{L}*|nötig|pflicht\\p{L}*|(?:text|eingabe)feld|eindeutig|freiwillig|aktuell\\p{L}*|beliebig\\p{L}*|schwach|stark|kurz|lang|sicher|weg|neu\\p{L}{0,2}|alt\\p{L}{0,2}',
    described:
      '(?:an|ab|auf|aus|ein)?ge\\p{L}{2,}(?:t|en)|ver\\p{L}{3,}t|\\p{L}{3,}iert|\\p{L}{3,}(?:bar|lich)',
  },
  {
    password: "mots? de passe|mdp|sésame|mot (?:magique|secret)|code (?:secret|pin|d['’]accès)",
    key: "(?:clé|jeton) d['’](?:api|accès)",
    user: "(?:nom d['’])?utilisat(?:eur|rice)|identifiant|adresse (?:e-?mail|électronique)|courriel",
    name: 'nom',
    account: 'identifiants|accès|compte(?: de test)?',
    signIn:
      'connecte(?:z|r)?(?:[- ](?:toi|vous))?|connexion|identifie(?:z|r)?(?:[- ](?:toi|vous))?|entre[rz]?(?= avec)',
    is: "s['’]appelle|(?:c['’])?est|sont|était",
    with: 'avec|utilise[rz]?|prends|entre[rz]?|saisis',
    as: 'en tant que|comme',
    of: 'de|du|pour',
    to: 'à|en',
    and: 'et',
    the: 'les?|la|une?|mon|mes|ma|ton|ta|tes|vos|votre|son|sa|ses|ce|cette|suivants?',
    talk: 'doi(?:t|vent)|ou|dans|sur|aux?|après|avant|sans|si|que|qui|ne|pas|il|elle|je|me|te|on|a|ont|peut|peut-être|trop|champ|merci|oui|non|caractères?',
    state:
      'faux|fausse|mauvaise?|incorrecte?|correcte?|invalide|valide|vide|unique|texte|obligatoire|facultati(?:f|ve)|quelconque|nouve(?:au|lle)|requise?',
    described: '\\p{L}{3,}ée?s?',
  },
  {
    password: 'contraseñas?|contrasenas?|palabra (?:mágica|secreta)|claves?(?: de acceso)?',
    key: '(?:clave|token) de (?:la )?api',
    user: '(?:nombre de )?usuari[oa]s?|correo(?: electrónico)?',
    name: 'nombre',
    account: 'credenciales|datos de acceso|cuenta(?: de prueba)?',
    signIn: 'inici(?:a|ar|e) sesi[óo]n|entra(?:r)?|accede(?:r)?|conéctate',
    is: 'se llama|es|son|era|está',
    with: 'con|usa(?:r|ndo)?|utiliza(?:r|ndo)?|introduce',
    as: 'como',
    of: 'del?|para',
    and: 'y|e',
    the: 'el|los|las|una?|mis?|tus?|sus?|este|esta|siguientes?',
    talk: 'deb(?:e|en|ería|a|an)|o|al|después|antes|sin|no|se|ha|han|puede|sea|demasiado|campo|gracias|sí|listo|caracteres?',
    state:
      'vací[ao]|obligatori[ao]|únic[ao]|texto|nuev[ao]|segur[ao]|cualquiera|(?:in)?correct[ao]|(?:in)?válid[ao]|ocult[ao]',
    described: '\\p{L}{3,}[ai]d[ao]s?',
  },
  {
    password: "parola d['’]ordine",
    user: '(?:nome )?utente',
    account: 'credenziali|dati di accesso',
    signIn: 'acced(?:i|ere)|entra|connettiti',
    is: 'è|sono|era',
    with: 'con|usa(?:ndo)?|utilizza',
    as: '(?<=(?:accedi|entra|login) )come',
    of: 'di|per',
    and: 'e|ed',
    the: 'il|lo|la|gli|un[oa]?|mi[oa]|tu[oa]|su[oa]|quest[oa]',
    talk: 'dev(?:e|ono)|non|si|ha|può|sia|campo|troppo|grazie|caratteri',
    state: 'errata|sbagliata|corretta|vuota|obbligatoria',
    described: '\\p{L}{3,}(?:at|ut)a',
  },
  {
    password: 'senha|palavra-passe',
    user: '(?:nome de )?(?:usuário|utilizador)',
    account: 'credenciais|dados de acesso|conta(?: de teste)?',
    signIn: 'entr(?:ar|e)|acess(?:ar|e)|inici(?:ar?|e) sessão|faz(?:er)? login|faça login',
    is: 'é|são|era',
    with: 'com|us(?:a|e|ar|ando)|utiliz(?:a|e)',
    the: 'minha|meu|sua|seu|esta|este',
    talk: 'dev(?:e|em)|não|está|pode|muito|obrigad[oa]|sim|caracteres',
    state: 'errada|vazia',
    described: '\\p{L}{3,}[ai]da',
  },
  {
    password: 'wachtwoord',
    user: 'gebruiker(?:snaam)?',
    account: 'inloggegevens',
    signIn: '(?:in|aan)(?:te)?(?:loggen|melden)|log(?= met)|meld je(?: aan)?',
    with: 'met|gebruik',
    as: 'als',
    of: 'voor|van',
    and: 'en',
    the: 'het|een|mijn|jouw|onze',
    talk: 'moet|niet|geen|kan|wordt|heeft|tekens',
  },
  {
    password:
      'парол(?:ь|я|ем)|hasł(?:o|em|a)|şifre(?:si|m)?|lösenord(?:et)?|adgangskode|passord(?:et)?|heslo|parola',
    signIn:
      'logowanie|вход|войти|войди(?:те)?|зай(?:ти|ди|дите)|logga in|log(?:g)? ind?|zaloguj(?: się)?|zalogowa\\p{L}+|přihla(?:s|ste) se|giriş(?: yap)?',
    user: 'логин|(?:имя )?пользовател(?:ь|я|ем)|почта|użytkownik(?:a|iem)?|kullanıcı(?: adı)?|användar(?:e|namn)|bru(?:g|k)er(?:navn)?|uživatel',
    account: 'аккаунт\\p{L}*|уч[её]тн\\p{L}+ запис\\p{L}+|kont(?:o|a|em)|hesa[pb]\\p{L}*',
    is: 'это|jest|är|er|je',
    with: 'с|под|z|med',
    as: 'как|jako|som',
    and: 'и|och|i|ve|og',
    talk: 'не|или|в|на|должен|musi|nie|inte|ikke',
    state: '(?:не)?(?:верн|правильн)\\p{L}+',
  },
];

/** Of scripts that leave no blanks between words. */
const UNSPACED: Partial<Words> = {
  signIn: 'ログイン(?!ID)|サインイン|登录|登入|로그인|تسجيل الدخول|התחבר',
  password: 'パスワード|密码|密碼|비밀번호|كلمة المرور|סיסמה',
  user: 'ユーザー(?:名|ID)?|ログインID|メール(?:アドレス)?|用户名|用戶名|邮箱|아이디|이메일',
  account: 'アカウント|账号|帳號',
  is: 'は|是|为|為|는',
};

/** "TEST_PASSWORD", "X-API-Key" */
const JOINTS: Partial<Record<keyof Words, string>> = { password: '_', key: '[_-]', user: '_' };

/** "The password is, by the way, …" */
const ASIDE =
  ',? (?:by the way|btw|currently|now|still|simply|just|always|again|actually|übrigens|einfach|jetzt|derzeit|aktuell|nun|noch|immer|wieder|maintenant|toujours|ahora|siempre|adesso|agora|nu|теперь),?';

const IN_WORD = '[\\p{L}\\p{N}_]';

function wholeWords(kind: keyof Words): string {
  const known = LANGUAGES.flatMap(language => language[kind] ?? []).join('|');
  const words = kind === 'is' ? `(?:${known})(?:${ASIDE})?` : known;
  const joint = JOINTS[kind];
  const front = joint ? `(?:[\\p{L}\\p{N}]{1,20}${joint}){0,3}` : '';
  // "password-protected", "mail@shop.test", "Admin#5", "O'Brien1"
  const whole = `(?<!${IN_WORD})${front}(?:${words})(?!${IN_WORD}|[-@.+#$%&*!?^~]+[\\p{L}\\p{N}]|['’]\\p{L}*\\d)`;
  return UNSPACED[kind] ? `${whole}|${UNSPACED[kind]}` : whole;
}

/** Where two kinds have a word in common, the first one counts. */
const KINDS = [
  ...(['key', 'password', 'account', 'signIn', 'user', 'name'] as const),
  ...(['is', 'with', 'as', 'of', 'to', 'and', 'the', 'talk', 'state', 'described'] as const),
];

/** A pattern for each kind of words. */
export const ACCOUNT_WORDS: Readonly<Record<string, string>> = Object.fromEntries(
  KINDS.map(kind => [kind, wholeWords(kind)]),
);

/** "Password: see above", or "unchanged", or "****": it is stored, or was told elsewhere. */
export const TOLD_ELSEWHERE = new RegExp(
  `^(?:${[
    'see|same|unchanged|stored|saved|known|attached|provided|none',
    'siehe|wie|gleich(?:es)?|dasselbe|unverändert|gespeichert|hinterlegt|bekannt|keines?',
    'voir|même|inchangé|déjà|enregistré|connu|aucun',
    'ver|véase|igual|misma|guardada|ninguna|vedi|stessa|veja|mesma|zie|hetzelfde',
    '[*•.…_-]{2,}|x{3,}',
  ].join('|')})$`,
  'iu',
);

/** What a field is called that takes a secret, in forms and in requests. */
export const SECRET_NAME = new RegExp(
  String.raw`${ACCOUNT_WORDS.password}|${ACCOUNT_WORDS.key}|pass ?(?:word|code|phrase|wort)|kennwort|(?<!\p{L})(?:pass|pin|t?otp|secret|token|(?:api|access)[- ]?key|licen[cs]e key|(?:security|access|recovery|backup|verification) code|heslo)(?!\p{L})`,
  'iu',
);
