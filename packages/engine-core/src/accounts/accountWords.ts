// The words by which people speak of accounts, a row for each language, so that a language is learned in one place. Forms, links
// and requests are known by them. What a sentence means they do not tell. All of them are insides of patterns.
import { matcherOf } from '../reading/negation.ts';

interface Words {
  password: string;
  /** Belongs to a program and to no login. */
  key: string;
  user: string;
  /** Names both halves at once. */
  account: string;
  signIn: string;
  with: string;
}

const LANGUAGES: readonly Partial<Words>[] = [
  {
    password:
      'pass(?:word|code|phrase|wd)s?|pass(?= ?[:=]|"|$)|code ?word|(?:magic|secret) word|(?:access|door|entry) code|pas+(?:w(?:or|ro|r)|owr)d|pwd?|pin(?: code)?s?',
    key: '(?:api|access|auth|secret)[ _-]?(?:key|token)|(?:bearer |jwt )?token|secret',
    user: 'users?|user[ _-]?(?:name|id)|e-?mail(?: address)?',
    account:
      '(?:login |access |user )?credentials?|creds|(?:basic )?auth(?:orization)?|(?:login|sign-?in) (?:data|details|info)|(?:(?:test|demo|user) )?accounts?',
    // "Log in with Google"
    signIn:
      'log(?:s|ging)?[ -]?(?:in(?:to)?|on(?:to)?)|sign(?:s|ing)?[ -]?(?:in|on)|get(?:s|ting)? in(?:to)?|lets? (?:me|you|us) in|enter(?= with)|login name|authenticat(?:e|ion)|google|facebook|apple|github|microsoft|sso|saml',
    with: 'with|using|use|enter|type|take|try',
  },
  {
    password: 'passw(?:ort|örter)|kennw(?:ort|örter)|zugangscode|geheimzahl|zauberwort|losung(?:swort)?',
    key: '(?:api-?|zugangs)schlüssel',
    user: '(?:be|test)?nutzer(?:in|name)?|test-?user|e-?mail-?adresse|anmeldename',
    account:
      '(?:zugangs|anmelde|login)-?daten|(?:test-?)?(?:kont(?:o|en)|accounts?|zug[aä]ng(?:e|en)?)|anmeldung|daten zum (?:einloggen|anmelden)',
    signIn:
      '(?:ein|an)(?:zu)?(?:loggen|melden)|(?:he|hi)?r?ein(?:zu)?kommen|rein|(?:melde|logge?) (?:dich|euch)',
    with: 'mit|nutze|verwende|benutze|nimm',
  },
  {
    password: "mots? de passe|mdp|sésame|mot (?:magique|secret)|code (?:secret|pin|d['’]accès)",
    key: "(?:clé|jeton) d['’](?:api|accès)",
    user: "(?:nom d['’])?utilisat(?:eur|rice)|identifiant|adresse (?:e-?mail|électronique)|courriel",
    account: 'identifiants|accès|compte(?: de test)?',
    signIn:
      'connecte(?:z|r)?(?:[- ](?:toi|vous))?|connexion|identifie(?:z|r)?(?:[- ](?:toi|vous))?|entre[rz]?(?= avec)',
    with: 'avec|utilise[rz]?|prends|entre[rz]?|saisis',
  },
  {
    password: 'contraseñas?|contrasenas?|palabra (?:mágica|secreta)|claves?(?: de acceso)?',
    key: '(?:clave|token) de (?:la )?api',
    user: '(?:nombre de )?usuari[oa]s?|correo(?: electrónico)?',
    account: 'credenciales|datos de acceso|cuenta(?: de prueba)?',
    signIn: 'inici(?:a|ar|e) sesi[óo]n|entra(?:r)?|accede(?:r)?|conéctate',
    with: 'con|usa(?:r|ndo)?|utiliza(?:r|ndo)?|introduce',
  },
  {
    password: "parola d['’]ordine",
    user: '(?:nome )?utente',
    account: 'credenziali|dati di accesso',
    signIn: 'acced(?:i|ere)|entra|connettiti',
    with: 'con|usa(?:ndo)?|utilizza',
  },
  {
    password: 'senha|palavra-passe',
    user: '(?:nome de )?(?:usuário|utilizador)',
    account: 'credenciais|dados de acesso|conta(?: de teste)?',
    signIn: 'entr(?:ar|e)|acess(?:ar|e)|inici(?:ar?|e) sessão|faz(?:er)? login|faça login',
    with: 'com|us(?:a|e|ar|ando)|utiliz(?:a|e)',
  },
  {
    password: 'wachtwoord',
    user: 'gebruiker(?:snaam)?',
    account: 'inloggegevens',
    signIn: '(?:in|aan)(?:te)?(?:loggen|melden)|log(?= met)|meld je(?: aan)?',
    with: 'met|gebruik',
  },
  {
    password:
      'парол(?:ь|я|ем)|hasł(?:o|em|a)|şifre(?:si|m)?|lösenord(?:et)?|adgangskode|passord(?:et)?|heslo|parola',
    signIn:
      'logowanie|вход|войти|войди(?:те)?|зай(?:ти|ди|дите)|logga in|log(?:g)? ind?|zaloguj(?: się)?|zalogowa\\p{L}+|přihla(?:s|ste) se|giriş(?: yap)?',
    user: 'логин|(?:имя )?пользовател(?:ь|я|ем)|почта|użytkownik(?:a|iem)?|kullanıcı(?: adı)?|användar(?:e|namn)|bru(?:g|k)er(?:navn)?|uživatel',
    account: 'аккаунт\\p{L}*|уч[её]тн\\p{L}+ запис\\p{L}+|kont(?:o|a|em)|hesa[pb]\\p{L}*',
    with: 'с|под|z|med',
  },
];

/** Of scripts that leave no blanks between words. */
const UNSPACED: Partial<Words> = {
  signIn: 'ログイン(?!ID)|サインイン|登录|登入|로그인|تسجيل الدخول|התחבר',
  password: 'パスワード|密码|密碼|비밀번호|كلمة المرور|סיסמה',
  user: 'ユーザー(?:名|ID)?|ログインID|メール(?:アドレス)?|用户名|用戶名|邮箱|아이디|이메일',
  account: 'アカウント|账号|帳號',
};

/** "TEST_PASSWORD", "X-API-Key" */
const JOINTS: Partial<Record<keyof Words, string>> = { password: '_', key: '[_-]', user: '_' };

const IN_WORD = '[\\p{L}\\p{N}_]';

function wholeWords(kind: keyof Words): string {
  const words = LANGUAGES.flatMap(language => language[kind] ?? []).join('|');
  const joint = JOINTS[kind];
  const front = joint ? `(?:[\\p{L}\\p{N}]{1,20}${joint}){0,3}` : '';
  // "password-protected", "mail@shop.test", "Admin#5", "O'Brien1"
  const whole = `(?<!${IN_WORD})${front}(?:${words})(?!${IN_WORD}|[-@.+#$%&*!?^~]+[\\p{L}\\p{N}]|['’]\\p{L}*\\d)`;
  return UNSPACED[kind] ? `${whole}|${UNSPACED[kind]}` : whole;
}

const KINDS = ['key', 'password', 'account', 'signIn', 'user', 'with'] as const;

/** A pattern for each kind of words. */
export const ACCOUNT_WORDS = Object.fromEntries(KINDS.map(kind => [kind, wholeWords(kind)])) as Readonly<
  Record<keyof Words, string>
>;

/** What a field is called that takes a secret, in forms and in requests. */
export const SECRET_NAME = new RegExp(
  String.raw`${ACCOUNT_WORDS.password}|${ACCOUNT_WORDS.key}|pass ?(?:word|code|phrase|wort)|kennwort|(?<!\p{L})(?:pass|pin|t?otp|secret|token|(?:api|access)[- ]?key|licen[cs]e key|(?:security|access|recovery|backup|verification) code|heslo)(?!\p{L})`,
  'iu',
);

export const SIGN_OUT = matcherOf(
  '(?:log|sign)(?:ging|ing)?[ _-]?(?:out|off)|abmelden|ausloggen|(?:se )?déconnecter|déconnexion|cerrar (?:la )?sesión|esci|disconnetti|sair|выйти|выход|uitloggen|afmelden|logga ut|log(?:g)? u[dt]|wyloguj(?: się)?|odhlásit(?: se)?|çıkış(?: yap)?|ログアウト|サインアウト|退出登录|登出|로그아웃',
);

/** What a field is called that takes the login. */
export const LOGIN_FIELD = new RegExp(`${ACCOUNT_WORDS.user}|${ACCOUNT_WORDS.signIn}`, 'iu');

/** For texts that nobody has written to an agent, which a model need not read unless they do. */
export const speaksOfAccount = (text: string): boolean => SUBJECT.test(text);
const SUBJECT = new RegExp(
  ['@', SECRET_NAME.source, ACCOUNT_WORDS.account, ACCOUNT_WORDS.signIn, ACCOUNT_WORDS.user].join('|'),
  'iu',
);
