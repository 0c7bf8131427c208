import { shownHost } from '../project/siteAddress.ts';
import { SECOND_LEVEL_PUBLIC_SUFFIXES } from './targetHost.ts';

/** Names a project after its site: "acme" for https://app.acme.co.uk. */
export function projectNameFromUrl(url: string): string {
  const host = shownHost(url).replace(/:\d+$/, '');
  if (!host) return 'project';
  if (/^(?:localhost|\[::1\]|127(?:\.\d+){3})$/.test(host)) return 'localhost';
  // Another machine.
  if (/^\d+(?:\.\d+){3}$/.test(host)) return host;
  const labels = host.split('.');
  const hasLongEnding = labels.length > 2 && SECOND_LEVEL_PUBLIC_SUFFIXES.has(labels.slice(-2).join('.'));
  return labels.at(hasLongEnding ? -3 : -2) ?? host;
}

/** Fails with a reason for the user. */
export function demandFreeName(name: string, others: readonly { name: string }[]): void {
  if (!name) throw new Error('Name is required');
  const isTaken = others.some(other => other.name.toLowerCase() === name.toLowerCase());
  if (isTaken) throw new Error('A project with this name already exists');
}

/** Adds a number if the name is taken; capitals make no difference. */
export function uniqueProjectName(name: string, projects: readonly { name: string }[]): string {
  const taken = new Set(projects.map(project => project.name.toLowerCase()));
  if (!taken.has(name.toLowerCase())) return name;
  let number = 2;
  while (taken.has(`${name}-${number}`.toLowerCase())) number++;
  return `${name}-${number}`;
}
