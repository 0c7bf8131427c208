import { classifyHost } from '../../errors/preflightErrors.ts';

/** An address that the browser can open, or what to tell the agent about one that it cannot. */
export type Address = { url: string; refusal?: undefined } | { url?: undefined; refusal: string };

const PAGE_PROTOCOLS = ['http:', 'https:', 'file:', 'about:', 'data:', 'blob:', 'chrome-extension:'];
const HAS_PROTOCOL =
  /^(?:[a-z][a-z\d+.-]*:\/\/|(?:about|data|blob|javascript|mailto|tel|sms|callto|view-source):)/i;
const IS_RELATIVE = /^(?:\/(?!\/)|\.{1,2}\/|[?#])/;

/** Reads an address the way people and models write it: often without a protocol, or relative to the page. */
export function readAddress(text: unknown, currentUrl = 'about:blank'): Address {
  const written = typeof text === 'string' ? text.trim().replace(/^["'<]+|["'>]+$/g, '') : '';
  if (!written) return { refusal: 'There is no address to open.' };

  const url = parseAddress(written, currentUrl);
  if (!url) return { refusal: `${written} is not an address that a browser can open.` };
  if (url.protocol === 'javascript:') {
    return { refusal: 'A javascript: address is a script, not a page. Run scripts with run_js.' };
  }
  if (!PAGE_PROTOCOLS.includes(url.protocol)) {
    return {
      refusal: `${url.protocol} addresses do not lead to a web page, so there is nothing to open. The page stayed as it was.`,
    };
  }
  return { url: url.href };
}

function parseAddress(written: string, currentUrl: string): URL | null {
  if (IS_RELATIVE.test(written)) return URL.parse(written, currentUrl);
  if (HAS_PROTOCOL.test(written)) return URL.parse(written);
  // Servers on one's own machine and network rarely have a certificate.
  const address = written.replace(/^\/\//, '');
  const plain = URL.parse(`http://${address}`);
  return plain && classifyHost(plain.hostname) ? plain : URL.parse(`https://${address}`);
}
