/*
 * Checks the shell's rules with plain values and no rendered screen: which project an address
 * names, which tab is active, how chats are grouped, how much the sidebar offers, where the
 * keyboard goes and what the sign-in gate says. The tables for access and sign-in lay each row
 * over a base object, so a row names only what differs from it. The last test reads the build
 * configuration itself and holds it against the pattern by which an open page finds its script.
 */
import { expect, test } from 'vitest';
import viteConfig from '../../../vite.config.ts';
import { decideAuthGate } from '../parts/account/authGate.ts';
import { projectIdOfLocation } from '../routePaths.ts';
import { groupChatsByAge } from './chatAges.ts';
import { isNavTabActive, PROJECT_NAV_TABS } from './navTabs.ts';
import { MAIN_SCRIPT } from './newBuild.ts';
import { resolveProjectAccessMode } from './projectAccess.ts';
import { neighbourStop } from './projectStops.ts';

test.each([
  ['#/projects/p1/v2?x=1', '/index.html', 'p1'],
  ['', '/projects/p2/issues', 'p2'],
  ['#/projects/new', '/index.html', null],
  ['#/settings', '/index.html', null],
])('%s on %s shows project %s', (hash, pathname, id) => {
  // The project may stand in the hash or in the path. A query behind it does not matter, and "new"
  // in the place of an id is no project.
  expect(projectIdOfLocation({ hash, pathname })).toBe(id);
});

test.each([
  ['/projects/p1/v2', ['agent']],
  ['/projects/p2/v2', []],
  ['/projects/p1/test-plans-v2/t1/history/r1', ['tests']],
  ['/projects/p1/issues/resolved', ['issues']],
  ['/projects/p1/settings', []],
])('on %s the active tabs are %j', (path, active) => {
  // The project asked about is p1 in each row, so the chat page of p2 lights nothing: that tab
  // compares the whole path with the id in it.
  expect(PROJECT_NAV_TABS.map(tab => tab.key).filter(key => isNavTabActive(path, 'p1', key))).toEqual(active);
});

test('chats are grouped by calendar day, not by hours passed', () => {
  const chats = [
    { id: 'midnight', updatedAt: +new Date(2026, 4, 20, 0, 0) },
    { id: 'last evening', updatedAt: +new Date(2026, 4, 19, 23, 59) },
    { id: 'a week ago', updatedAt: +new Date(2026, 4, 13, 0, 0) },
    { id: 'before that', updatedAt: +new Date(2026, 4, 12, 23, 59) },
  ];
  // At nine o'clock the chat of 23:59 is nine hours old and yet yesterday's. Midnight of the 13th
  // is the earliest moment of the last seven days.
  const groups = groupChatsByAge(chats, new Date(2026, 4, 20, 9, 0));
  expect(groups.map(group => [group.label, group.sessions[0]?.id])).toEqual([
    ['Today', 'midnight'],
    ['Yesterday', 'last evening'],
    ['Last 7 days', 'a week ago'],
    ['Older', 'before that'],
  ]);
});

const own = {
  projectId: 'p1',
  isGlobalSettingsPage: false,
  sidebarVisible: true,
  authGate: 'allow' as const,
  ownsActiveProject: true,
  projectsLoaded: true,
  orgSharedActiveProject: false,
};
test.each([
  ['the user’s own project', {}, 'full'],
  ['an unknown project while the list loads', { ownsActiveProject: false, projectsLoaded: false }, 'full'],
  ['an unknown project', { ownsActiveProject: false }, 'shared'],
  [
    'a project of the organisation',
    { ownsActiveProject: false, orgSharedActiveProject: true },
    'shared-editable',
  ],
  ['a hidden sidebar', { sidebarVisible: false }, 'hidden'],
  ['a page outside projects', { projectId: null }, 'hidden'],
  ['nobody signed in', { authGate: 'login' as const }, 'hidden'],
])('%s', (_, inputs, mode) => {
  // Organisation sharing is asked before foreignness, so a project that is both becomes
  // "shared-editable" and not "shared".
  expect(resolveProjectAccessMode({ ...own, ...inputs }).mode).toBe(mode);
});

/**
 * Titles are compared with their numbers as numbers, so the stops are the chat, t10 (Plan 2), t1
 * (Plan 10) and i1.
 */
const stops = {
  projectId: 'p',
  plans: [
    { id: 't1', title: 'Plan 10' },
    { id: 't10', title: 'Plan 2' },
  ],
  issues: [{ id: 'i1' }],
};
test.each([
  ['/projects/p/v2', 1, '/projects/p/test-plans-v2/t10'],
  ['/projects/p/test-plans-v2/t10/history', 1, '/projects/p/test-plans-v2/t1'],
  ['/projects/p/test-plans-v2/t1', 1, '/projects/p/issues/i1'],
  ['/projects/p/issues/i1', 1, '/projects/p/v2'],
  ['/projects/p/v2', -1, '/projects/p/issues/i1'],
  ['/projects/p/settings', 1, '/projects/p/test-plans-v2/t10'],
] as const)('the keyboard goes from %s by %i to %s', (from, step, to) => {
  // Back from the chat is (0 - 1 + 4) % 4 = 3, the issue. Settings is no stop and counts as place
  // 0, so one step on is t10.
  expect(neighbourStop(stops, from, step)).toBe(to);
  // Only the chat is left, and a single stop has no neighbour.
  expect(neighbourStop({ projectId: 'p', plans: [], issues: [] }, from, step)).toBeNull();
});

const signedOut = {
  enabled: true,
  isAuthRequired: true,
  isAuthenticated: false,
  isLoading: false,
  authReady: true,
};
test.each([
  ['login', {}],
  ['checking', { authReady: false }],
  ['checking', { isLoading: true }],
  ['allow', { isAuthenticated: true, isLoading: true }],
  ['allow', { isAuthRequired: false, authReady: false }],
  ['allow', { enabled: false, authReady: false }],
])('the gate says "%s" for %j', (state, inputs) => {
  expect(decideAuthGate({ ...signedOut, ...inputs })).toBe(state);
});

test('an open page knows its own script by the name that the build gives it', () => {
  const output = viteConfig.build?.rolldownOptions?.output;
  const { codeSplitting } = Array.isArray(output) ? output[0]! : output!;
  const [, name] = /"name":"(\w+)"/.exec(JSON.stringify(codeSplitting))!;
  // If the name changed in the configuration alone, the open page would not find its own script,
  // and isNewBuildAvailable would keep answering false.
  expect(`./assets/${name}-B3l_7MOo.js`).toMatch(MAIN_SCRIPT);
});
