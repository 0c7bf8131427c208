// Node's own `fetch` knows neither the system's proxy nor its certificates, which company networks require.
// Node's modules for it load when needed: they would hold up the window's start.

export const PROXY_VARIABLES = ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY'];

/** What the environment says holds for every request of the process, this machine's own servers left out. */
export async function followSystemProxy(environment = process.env): Promise<void> {
  if (!PROXY_VARIABLES.some(name => environment[name])) return;
  const { setGlobalProxyFromEnv } = await import('node:http');
  const direct = environment.no_proxy ?? environment.NO_PROXY;
  try {
    setGlobalProxyFromEnv({
      ...environment,
      no_proxy: [direct, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(','),
    });
  } catch (error) {
    // The message would show the address, which may hold a password.
    console.warn('[network] The proxy settings cannot be used:', (error as NodeJS.ErrnoException).code);
  }
}

/** For model calls: the answer of a slow model may begin later than the five minutes that `fetch` waits. */
export const patientFetch: typeof fetch = async (input, init) => {
  const request = () => fetch(input, { ...init, dispatcher: patientDispatcher } as RequestInit);
  const trustedBefore = systemTrust;
  try {
    return await request();
  } catch (error) {
    if (trustedBefore || !isUntrusted(error)) throw error;
    systemTrust ??= trustSystemCertificates();
    await systemTrust;
    return request();
  }
};

/** Where `fetch` keeps what carries its requests. */
const DISPATCHER = Symbol.for('undici.globalDispatcher.1');

interface Dispatcher {
  dispatch(options: object, handler: unknown): boolean;
}

const patientDispatcher: Dispatcher = {
  dispatch(options, handler) {
    const { [DISPATCHER]: dispatcher } = globalThis as unknown as { [DISPATCHER]: Dispatcher };
    return dispatcher.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler);
  },
};

const UNTRUSTED = new Set([
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]);

function isUntrusted(error: unknown): boolean {
  const cause = error instanceof Error ? (error.cause as NodeJS.ErrnoException | undefined) : undefined;
  return UNTRUSTED.has(cause?.code ?? '');
}

let systemTrust: Promise<void> | undefined;

/** Only when a request has failed for it, because reading them holds the whole process up for a moment. */
async function trustSystemCertificates(): Promise<void> {
  const { getCACertificates, setDefaultCACertificates } = await import('node:tls');
  setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')]);
}
