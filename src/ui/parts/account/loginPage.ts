const REDIRECTED_AT = 'projectAuthGate:redirectedAt';
const MIN_INTERVAL_MS = 60_000;

/** The web service's page, which leads back to this one. */
export const loginPageOf = (webApiUrl: string): string =>
  `${webApiUrl}/en/auth/login?return_url=${encodeURIComponent(location.href)}`;

/** Once a minute in each tab, or a sign-in that fails would send it back and forth. Notes that it has happened. */
export function mayRedirectToLogin(now = Date.now()): boolean {
  try {
    const last = Number(sessionStorage.getItem(REDIRECTED_AT) ?? Number.NaN);
    if (now - last <= MIN_INTERVAL_MS) return false;
    sessionStorage.setItem(REDIRECTED_AT, String(now));
  } catch {
    // Without storage there is nothing to go by.
  }
  return true;
}
