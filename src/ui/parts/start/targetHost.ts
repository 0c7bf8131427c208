import { classifyHost } from '@zorvanta/engine-core';

export type TargetHostKind = 'public' | 'localOrPrivate' | 'invalid';

export interface TargetHostClass {
  kind: TargetHostKind;
  hostname: string;
}

/** Endings under which a name is registered as under a top-level domain. */
export const SECOND_LEVEL_PUBLIC_SUFFIXES: ReadonlySet<string> = new Set(
  (
    'co.uk co.jp co.kr co.nz co.za co.in co.id com.au com.br com.cn com.mx com.tw com.sg com.hk ' +
    'org.uk net.au ac.uk gov.uk'
  ).split(' '),
);

/**
 * What an address may end in, besides the two letters of a country. The list is here to catch misspelt addresses before
 * an agent sets out, so it has every ending that web applications are commonly found under.
 */
const KNOWN_TOP_LEVEL_DOMAINS: ReadonlySet<string> = new Set(
  `com org net edu gov mil int info biz name pro aero coop museum asia cat jobs mobi tel travel xxx
  app dev ai tech xyz online site store shop blog club cloud space world life live news today work design studio
  digital media page email link fun wtf guru agency solutions services systems tools consulting expert directory center
  zone global network community academy reviews market marketing business capital ventures fund finance group company
  partners team social press photo photos video music gallery art foundation institute international coach training
  education engineering science plus rocks software support games game chat dating click website sh io co me tv fm cc
  gg ws
  auto autos bank bar beauty best bet bid bike bio boutique build builders cab cafe camera camp car cards care
  careers cash casino charity church city clinic clothing codes coffee college computer construction cool credit
  cruises dance day deals delivery dental diamonds direct doctor dog domains earth energy enterprises equipment estate
  events exchange express family fans farm fashion film financial fish fit fitness flights florist football forsale
  forum free furniture fyi garden gift gifts gives glass gmbh gold golf graphics green guide guitars hair haus
  health healthcare help hockey holdings holiday homes horse hospital host hosting hotel house how inc industries ink
  insurance insure investments jewelry kitchen land law lawyer lease legal lgbt lighting limited limo llc loan loans
  love ltd luxury makeup management map mba memorial moda moe money mortgage movie navy new ninja observer
  one organic parts party pet pharmacy photography pics pictures pink pizza place plumbing productions promo properties
  property protection pub quest racing radio realty recipes rent rentals repair report
  rest restaurant review rip run sale salon sarl school schule security sex shoes shopping show singles ski
  soccer solar soy spot storage stream style supplies supply surf surgery tax taxi tennis theater tickets tienda
  tips tires tours town toys trade trading tube university vacations vet villas vin vip vision vote voyage watch
  webcam wedding wiki win wine works yachts yoga you`.split(/\s+/),
);

/** Where agents could reach the host: from everywhere, from this machine only, or nowhere as it is written. */
export function classifyTargetHost({ hostname, port }: Pick<URL, 'hostname' | 'port'>): TargetHostClass {
  return { kind: kindOfHost(hostname.toLowerCase(), port !== ''), hostname };
}

function kindOfHost(host: string, hasPort: boolean): TargetHostKind {
  const labels = host.split('.');
  if (!host || host.length > 253 || labels.some(label => label.length > 63)) return 'invalid';
  // A single word is a machine in the office or a container, which hardly ever answers on a standard port.
  if (labels.length === 1 && host !== 'localhost' && !host.startsWith('[') && !hasPort) return 'invalid';
  if (classifyHost(host) || host.endsWith('.test')) return 'localOrPrivate';
  const isAddress = host.startsWith('[') || /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host);
  return isAddress || isKnownEnding(labels.at(-1)!) ? 'public' : 'invalid';
}

/** Endings in other scripts arrive as "xn--…"; nobody mistypes a name into one. */
function isKnownEnding(ending: string): boolean {
  return /^[a-z]{2}$/.test(ending) || /^xn--[a-z\d-]+$/.test(ending) || KNOWN_TOP_LEVEL_DOMAINS.has(ending);
}
