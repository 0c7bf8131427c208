import { classifyHost, endingOf } from '@zorvanta/engine-core';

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

/** Where agents could reach the host: from everywhere, from this machine only, or nowhere as it is written. */
export function classifyTargetHost({ hostname, port }: Pick<URL, 'hostname' | 'port'>): TargetHostClass {
  return { kind: kindOfHost(hostname.toLowerCase(), port !== ''), hostname };
}

function kindOfHost(host: string, hasPort: boolean): TargetHostKind {
  const labels = host.split('.');
  if (!host || host.length > 253 || labels.some(label => label.length > 63)) return 'invalid';
  // A single word is a machine in the office or a container, which hardly ever answers on a standard port.
  if (labels.length === 1 && host !== 'localhost' && !host.startsWith('[') && !hasPort) return 'invalid';
  if (classifyHost(host)) return 'localOrPrivate';
  if (host.startsWith('[') || /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host)) return 'public';
  const ending = endingOf(host);
  if (ending === 'public') return 'public';
  // A port is typed on purpose, and a company's own network may have any names.
  return ending === 'private' || hasPort ? 'localOrPrivate' : 'invalid';
}
