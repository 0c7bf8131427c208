import { expect, test } from 'vitest';
import { type AreaDescription, isSignupClassArea } from './signupArea.ts';

test.each<[AreaDescription, boolean]>([
  [{ area: 'Create-Account' }, true],
  [{ area: 'Sign up & Sign in' }, true],
  [{ area: 'Sign_up' }, false],
  [{ area: 'Registrations' }, false],
  [{ area: 'Home', authSurfaceKind: 'signup' }, true],
  [{ area: 'Home', requiredCapabilities: { capabilities: ['email_verification'] } }, true],
  [{ area: 'Home', requiredCapabilities: ['sms_verification'] }, false],
  [{ area: 'Home', focus: ['Menu', 'register a user'] }, true],
  [{ area: 'Home', focus: ['register an account'] }, false],
  [{ area: 'Home', focus: 'activate the new account' }, true],
])('whether accounts are created in %j: %s', (area, isSignup) => {
  expect(isSignupClassArea(area)).toBe(isSignup);
});
