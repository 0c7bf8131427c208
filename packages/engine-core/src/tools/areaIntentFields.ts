// How an area is to be approached. A planned area and the child agent sent there say it in the same fields.
import { z } from 'zod';

export const authMode = z.enum(['precondition', 'under_test']);

export const areaIntentFields = {
  authMode: authMode
    .optional()
    .describe(
      '"precondition": login is only needed to reach the area. "under_test": authentication is the subject, so the child starts logged out. Prefer this over tests_logged_out.',
    ),
  authSurfaceKind: z
    .enum(['login', 'signup', 'logout', 'password_reset', 'authenticated_area'])
    .optional()
    .describe('Which kind of authentication surface the area is'),
  identityPosture: z
    .enum(['project_credential', 'canonical_test_identity', 'user_provided_identity'])
    .optional()
    .describe(
      'Whose identity is used. "project_credential": stored project credentials. "canonical_test_identity": the managed test-inbox identity, for agent-managed signup and email verification. "user_provided_identity": the identity supplied in the session.',
    ),
  requiredCapabilities: z
    .object({
      capabilities: z.array(z.enum(['email_verification', 'oauth_redirect', 'sms_verification'])),
    })
    .optional()
    .describe('What the flow needs from outside the app. Prefer this over prompt wording.'),
  allowExternalNavigation: z
    .boolean()
    .optional()
    .describe(
      'true only when the user explicitly asked to open or validate external destinations. false when external-sounding wording is only descriptive.',
    ),
};
