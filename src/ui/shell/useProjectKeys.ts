import { issuesAtom, testPlansAtom } from '@zorvanta/platform';
import { useStore } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { neighbourStop } from './projectStops.ts';

/** Where these keys already do something: in a text they mark all up to its end. */
const HAS_OWN_KEYS = 'input, textarea, [contenteditable], [role="dialog"], [role="listbox"], [role="menu"]';

/** Cmd or Ctrl with Shift and an arrow goes through a project's chat, plans and issues. Null for no project. */
export function useProjectKeys(projectId: string | null): void {
  const store = useStore();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const handle = useEffectEvent((event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey, target } = event;
    const step = key === 'ArrowUp' ? -1 : key === 'ArrowDown' ? 1 : undefined;
    if (!projectId || !step || !(ctrlKey || metaKey) || !shiftKey || altKey) return;
    if ((target as Element).closest(HAS_OWN_KEYS)) return;
    event.preventDefault();
    const plans = store.get(testPlansAtom)[projectId] ?? [];
    const issues = store.get(issuesAtom)[projectId] ?? [];
    const next = neighbourStop({ projectId, plans, issues }, pathname, step);
    if (next) navigate(next);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handle(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
