import type { AuthSurfaceKind } from '@zorvanta/shared-types';

/** What tells about an area of the tested app whether accounts are created there. */
export interface AreaDescription {
  area: string;
  authSurfaceKind?: AuthSurfaceKind;
  /** A list of names, or a record that holds one, as plans and tool calls have it. */
  requiredCapabilities?: unknown;
  focus?: string | string[];
}

/** Whole words in any language; those that leave no blanks between words cannot be told apart from their neighbours. */
const phrases = (spaced: string, unspaced: string, flags = 'iu'): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}_])(?:${spaced})(?![\\p{L}\\p{N}_])|${unspaced}`, flags);

const SIGNUP = [
  'sign[ -]?up|register(?:ed)?|registration|create[ -]?(?:(?:an?|your|new) )?account|new[ -]?account|account creation',
  'registrier(?:ung|en)|konto (?:erstellen|anlegen|eröffnen)|inscription|créer un compte|créat(?:ion) de compte',
  'registro|registrarse|crear (?:una )?cuenta|cadastro|criar conta|registrazione|регистраци\\p{L}+|создать аккаунт|создани\\p{L}+ аккаунта',
].join('|');
const SIGNUP_UNSPACED = '新規登録|会員登録|アカウント(?:作成|登録)|サインアップ|注册|註冊|회원가입';
const LOGIN =
  'log[ -]?in|sign[ -]?in|authenticat(?:ion|e)|anmeld(?:ung|en)|einloggen|connexion|se connecter|iniciar sesión|inicio de sesión|acceso|accedi|entrar|вход(?:а|ом)?(?: в систему)?|войти|авторизаци\\p{L}+';
const LOGIN_UNSPACED = 'ログイン|サインイン|登录|登入|로그인';

export const SIGNUP_AREA_NAME_RE = phrases(SIGNUP, SIGNUP_UNSPACED);
export const LOGIN_AREA_NAME_RE = phrases(LOGIN, LOGIN_UNSPACED);
export const SIGNUP_FOCUS_HINT_RE =
  /\b(?:email[ -]?(?:verification|verify|link|confirmation)|verify[ -]?email|verification[ -]?link|activate[ -]?(?:the[ -]?)?(?:new[ -]?)?account|confirm[ -]?(?:the[ -]?)?email|sign[ -]?up|registration|register[ -]?(?:a|the|new)|create[ -]?account|new[ -]?account|end[ -]?to[ -]?end[ -]?registration)\b/i;

export function planRequiresEmailVerification(plan: Pick<AreaDescription, 'requiredCapabilities'>): boolean {
  const required = plan.requiredCapabilities;
  const names = Array.isArray(required)
    ? required
    : (required as { capabilities?: unknown } | null | undefined)?.capabilities;
  return Array.isArray(names) && names.includes('email_verification');
}

export function isSignupClassArea(plan: AreaDescription): boolean {
  return (
    plan.authSurfaceKind === 'signup' ||
    planRequiresEmailVerification(plan) ||
    SIGNUP_AREA_NAME_RE.test(plan.area) ||
    [plan.focus ?? []].flat().some(focus => SIGNUP_FOCUS_HINT_RE.test(focus))
  );
}

/** By its name alone. */
export const isLoginClassArea = ({ area }: Pick<AreaDescription, 'area'>): boolean =>
  !SIGNUP_AREA_NAME_RE.test(area) && LOGIN_AREA_NAME_RE.test(area);

const ALL_SIGNUP = phrases(SIGNUP, SIGNUP_UNSPACED, 'giu');
const ALL_LOGIN = phrases(LOGIN, LOGIN_UNSPACED, 'giu');
/** What may stand beside the word without making another area of it. */
const ALL_ASIDE = phrases(
  'the|an?|and|of|for|with|your|new|page|form|screen|flow|area|view|users?|customers?|members?|accounts?|e-?mail|password|und|der|die|das|seite|formular|page de|formulaire|página(?: de)?|страница|форма|пользовател\\p{L}+',
  'ページ|画面|フォーム|页面|頁面|页|頁',
  'giu',
);

/**
 * The name says sign-up or login and nothing else. "Event registration" and "Login history" are areas of their own, which
 * must not give way to another one's test.
 */
export function isNothingBut(entrance: 'signup' | 'login', areaName: string): boolean {
  const [words, isOfClass] =
    entrance === 'signup'
      ? [ALL_SIGNUP, SIGNUP_AREA_NAME_RE.test(areaName)]
      : [ALL_LOGIN, isLoginClassArea({ area: areaName })];
  return isOfClass && !/[\p{L}\p{N}]/u.test(areaName.replace(words, ' ').replace(ALL_ASIDE, ' '));
}
