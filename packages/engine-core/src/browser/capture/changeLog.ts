import type { PageChange } from '../../contracts/browserService.ts';
import { getTransientDomAnnotationLines, transientAnnotationText } from '../../trace/transientAnnotations.ts';
import { SEEN_BEFORE } from './domEvents.ts';
import type { OutlineNode } from './outline.ts';
import { findChanges } from './pageChanges.ts';

interface Look {
  url: string;
  documentId: string | undefined;
  outline: OutlineNode[] | undefined;
}

/** What changed on a session's page from one look to the next, whoever looked. */
export class ChangeLog {
  private last: Look | undefined;
  private noted: PageChange[] = [];

  /** For what leaves no trace in the outline, such as a file. */
  note(change: PageChange): void {
    this.noted.push(change);
  }

  /** Nothing when the page gave no outline: the next look then tells of both. */
  since(look: Look, domChanges?: string): PageChange[] | undefined {
    const { last, noted } = this;
    if (!look.outline) return undefined;
    this.last = look;
    this.noted = [];
    noted.push(...messagesIn(domChanges));
    if (!last) return noted;
    const hasMoved = last.url !== look.url;
    return [
      ...noted,
      ...(hasMoved ? [{ what: 'address', role: 'page', name: look.url, before: last.url } as const] : []),
      ...findChanges(last.outline!, look.outline, last.documentId === look.documentId),
    ];
  }
}

/** They came and went again between two looks, so no outline holds them. */
export const messagesIn = (domChanges: string | undefined): PageChange[] =>
  getTransientDomAnnotationLines(domChanges)
    .filter(line => !line.includes(SEEN_BEFORE))
    .map(line => ({ what: 'came', role: 'status', name: transientAnnotationText(line) }));
