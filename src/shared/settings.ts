// What the host and the page must agree on before they can talk.

export const APPLICATION_NAME = 'Zorvanta';

/** The page's fixed origin. It is never looked up in the network: the shell answers its requests itself. */
export const PAGE_ORIGIN = 'https://zorvanta.localhost';

/**
 * Base address of the web service that a build belongs to. Empty means local-only use: no sign-in, and no
 * request leaves for a web service. The environment variable `ZORVANTA_WEB_API_URL` overrides it.
 */
export const WEB_SERVICE_URL = '';

/** Where a build's releases are published. Without it, or without the key, the application looks for no updates. */
export const RELEASE_SERVER_URL = '';

/** The Ed25519 key whose other half signs the releases: its SPKI form in Base64. */
export const RELEASE_PUBLIC_KEY = '';

/**
 * Two public pages about the product, an HTML page and a plain text: agents answer questions about the product from them,
 * too. Without addresses nothing is fetched.
 */
export const PRODUCT_PAGES = { landingPage: '', description: '' };

/**
 * The tool that runs plans from a command line, and the engine that it runs them on. People are only told of it when
 * its package is named here: it has to be one that we own.
 */
export const COMMAND_LINE_TOOL = { packageName: '', version: 'latest', engineUrl: '', webApiUrl: '' };

/**
 * Where agents work for people who use the application in an ordinary browser. It gets the user's token, so without an
 * address the web service is asked, and never whatever listens on the user's machine.
 */
export const ENGINE_URL = '';

/** For an engine that answers only whoever belongs to its installation. */
export const ENGINE_TOKEN = '';

/** A run on an engine that says nothing for so long has stalled. 0 waits for ever. */
export const RUN_STALL_LIMIT_MS = 120_000;
