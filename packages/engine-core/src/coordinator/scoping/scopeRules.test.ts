/*
 * Checks two rules for scopes without a chat or a model: how sign-up and login areas are merged
 * together with their plans, and how plans for an entrance are made to start signed out. The
 * builders make areas and plans that match by name and address, and single tests then break that
 * match to see what still belongs together.
 */
import { expect, test } from 'vitest';
import type { PlanItem, ScopeArea } from '../../contracts/checkpoints.ts';
import { arrangeSignIn } from './signIn.ts';
import { applySignupLoginMerge, MERGED_AREA_NAME } from './signupLoginMerge.ts';

/**
 * The address follows from the name, "Event registration" becoming /event-registration, so areas
 * differ in both unless a test overrides one.
 */
const area = (name: string, more: Partial<ScopeArea> = {}): ScopeArea => ({
  name,
  url: `https://app.example/${name.toLowerCase().replaceAll(' ', '-')}`,
  risk: 'low',
  reason: '',
  requires_auth: false,
  ...more,
});
const planOf = ({ name, url }: ScopeArea, more: Partial<PlanItem> = {}): PlanItem => ({
  area: name,
  url,
  focus: [`Test ${name}`],
  ...more,
});

/**
 * Returns the names of the areas and those of the plans, since both lists have to tell the same
 * story after a merge. By default there is one plan for each area.
 */
const merge = (
  areas: ScopeArea[],
  hasProjectCredentials = false,
  plans = areas.map(each => planOf(each)),
) => {
  const result = applySignupLoginMerge({
    areas,
    initialPlans: plans,
    hasProjectCredentials,
    preserveSignupWithCredentials: false,
  });
  return [result.areas.map(({ name }) => name), result.initialPlans.map(plan => plan.area)];
};

// Without stored credentials the two are joined at the place of the first. With them sign-up is
// dropped and login stays, unless the user asked for sign-up.
test.each<[string, ScopeArea[], boolean, string[]]>([
  [
    'joined',
    ['Home', 'Login', 'Pricing', 'Register'].map(name => area(name)),
    false,
    ['Home', MERGED_AREA_NAME, 'Pricing'],
  ],
  ['joined in Russian', [area('Регистрация'), area('Вход')], false, [MERGED_AREA_NAME]],
  ['tested with the stored account', [area('Login'), area('Register')], true, ['Login']],
  [
    'joined for a user who named both',
    [area('Login'), area('Register', { origin: 'user_scope' })],
    true,
    [MERGED_AREA_NAME],
  ],
  [
    'no matter of an area that only sounds so',
    [area('Event registration'), area('Login')],
    true,
    ['Event registration', 'Login'],
  ],
  ['no matter of a history', [area('Login history'), area('Register')], false, ['Login history', 'Register']],
  ['one area already', [area('Login & registration'), area('Home')], true, ['Login & registration', 'Home']],
])('sign-up and login are %s', (_, areas, hasCredentials, expected) => {
  const [names, plans] = merge(areas, hasCredentials);
  expect(names).toEqual(expected);
  // Sorted because only the areas keep their order; a merged plan may move to the front.
  expect(plans!.toSorted()).toEqual(expected.toSorted());
});

test('in an app with one address for everything, no other area goes with them', () => {
  // With one address for everything, matching plans by address alone would pull Home into the
  // merge.
  const url = 'https://app.example/';
  const areas = [area('Home', { url }), area('Account creation', { url }), area('Login', { url })];
  const plans = areas.map(each => planOf(each));
  // Its name is that of no area and its address fits all three, so the surface kind has to mark it
  // as sign-up.
  plans[1] = planOf(areas[1]!, { area: 'New customers', authSurfaceKind: 'signup', skip: 'Payment' });
  plans[2] = planOf(areas[2]!, { skip: 'Signing in with a right password: there is no account.' });
  const { areas: left, initialPlans } = applySignupLoginMerge({
    areas,
    initialPlans: plans,
    hasProjectCredentials: false,
    preserveSignupWithCredentials: false,
  });
  expect(left.map(({ name }) => name)).toEqual(['Home', MERGED_AREA_NAME]);
  // Both skips are kept, login's with an addition: the account registered in this very test can be
  // used to sign in.
  expect(initialPlans).toMatchObject([
    {
      area: MERGED_AREA_NAME,
      authSurfaceKind: 'signup',
      skip: expect.stringMatching(
        /^Payment\. Signing in .*no account\. But .* with the one that you register$/,
      ),
    },
    { area: 'Home' },
  ]);
  expect(initialPlans[0]!.focus).toEqual(expect.arrayContaining(['Test Account creation', 'Test Login']));
});

test('whoever tests an entrance begins signed out, also where the model has not said so', () => {
  const areas = ['Login', 'Register', 'Login history'].map(name => area(name));
  const scope = { areas, needs: [], initial_plans: areas.map(each => planOf(each)) };
  // The login history keeps both fields undefined: its name contains an entrance but is none, so
  // its agent may start signed in.
  const plans = arrangeSignIn(scope, { hasAccount: true }).map(({ plan }) => [
    plan.authMode,
    plan.authSurfaceKind,
  ]);
  expect(plans).toEqual([
    ['under_test', 'login'],
    ['under_test', 'signup'],
    [undefined, undefined],
  ]);
});
