// What people decide about their records, in their own words. Whatever else a record holds is bookkeeping of the application.
import { changedFields, contentOf } from './mergeChange.ts';
import type { RecordChange } from './recordChange.ts';

const NAMES: Partial<Record<string, Readonly<Record<string, string>>>> = {
  projects: {
    name: 'name',
    defaultUrl: 'address',
    orgShared: 'access for your organization',
    persistBrowserProfile: 'saved sign-in',
    mobileConfig: 'device',
    extensionPath: 'browser extension',
  },
  'test-plans': { title: 'title', steps: 'steps', labels: 'labels', teamAccess: 'team access' },
  issues: {
    title: 'title',
    description: 'description',
    reproSteps: 'steps to reproduce',
    status: 'status',
    severity: 'severity',
    category: 'category',
  },
  labels: { name: 'name', color: 'color' },
  memory: { text: 'text', category: 'category' },
};

export const isPeoplesField = (entityPath: string, field: string): boolean =>
  NAMES[entityPath]?.[field] !== undefined;

/** What the user has changed: the fields as the screens call them, and what they were to become. */
export function namedChanges({
  entityPath,
  base,
  payload,
}: RecordChange): [field: string, wanted: unknown][] {
  return changedFields(base, payload ?? { id: '' }).flatMap(field => {
    const name = payload && NAMES[entityPath]?.[field];
    return name ? [[name, payload[field]]] : [];
  });
}

/** What somebody has written. Whatever else was changed is worth little without the record. */
const WRITTEN: Partial<Record<string, readonly string[]>> = {
  'test-plans': ['steps'],
  issues: ['title', 'description', 'reproSteps'],
  memory: ['text'],
  'app-map': ['data'],
};

/** Whether a change is reason enough to store a record again that was deleted elsewhere. */
export function hasNewContent({ entityPath, base, payload }: Omit<RecordChange, 'operation'>): boolean {
  return (WRITTEN[entityPath] ?? []).some(field => contentOf(base?.[field]) !== contentOf(payload?.[field]));
}
