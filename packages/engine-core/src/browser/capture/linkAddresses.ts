import { childrenOf, type OutlineNode } from './outline.ts';

const HAS_PROTOCOL = /^[a-z][a-z\d+.-]*:/i;

/**
 * The driver leaves out of an address what the document has in common with it. A link to the page itself then seems to
 * lead nowhere, and "cart" could be the name of a server. Afterwards each address can be opened from the page.
 */
export function completeAddresses(nodes: readonly OutlineNode[], pageUrl: string, baseUrl: string): void {
  const page = URL.parse(pageUrl);
  if (page) complete(nodes, page, baseUrl);
}

function complete(nodes: readonly OutlineNode[], page: URL, baseUrl: string): void {
  const startsFromPage = withoutHash(baseUrl) === withoutHash(page.href);
  const visit = (node: OutlineNode): void => {
    if (typeof node === 'string') return;
    const { url, baseURI } = node;
    // Long pages have many links, and most of them are clear.
    if (typeof url === 'string' && !(startsFromPage && /^[#?/]/.test(url))) {
      node.url = completeAddress(url, page, baseUrl);
    }
    // Frames have an address of their own.
    if (typeof baseURI === 'string') complete(childrenOf(node), page, baseURI);
    else childrenOf(node).forEach(visit);
  };
  nodes.forEach(visit);
}

function completeAddress(address: string, page: URL, baseUrl: string): string {
  if (address.endsWith('#') && withoutHash(address) === withoutHash(page.href)) return '#';
  const target = HAS_PROTOCOL.test(address) ? null : URL.parse(address, baseUrl);
  if (!target) return address;
  return target.origin === page.origin ? target.pathname + target.search + target.hash : target.href;
}

const withoutHash = (url: string): string => url.split('#')[0]!;
