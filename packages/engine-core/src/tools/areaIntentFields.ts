// How an area is to be approached. A planned area and the child agent sent there say it in the same fields.
import {
  AUTH_MODES,
  AUTH_SURFACE_KINDS,
  EXTERNAL_CAPABILITIES,
  IDENTITY_POSTURES,
} from '@zorvanta/shared-types';
import { z } from 'zod';

/**
 * Exported without `optional`, so that a schema which must have the mode can use it as it is.
 */
export const authMode = z.enum(AUTH_MODES);

/**
 * A plain record of fields and not a `z.object`, so that it can be spread into larger schemas.
 * Every field is optional and none has a default: a missing one stays undefined and is not the
 * same as false or "precondition". If `requiredCapabilities` is given, its list must be there but
 * may be empty.
 */
export const areaIntentFields = {
  authMode: authMode
    .optional()
    .describe(
      '"under_test": signing in, out or up is what is tested, so the child starts signed out. "precondition": it only has to be signed in to get there.',
    ),
  authSurfaceKind: z
    .enum(AUTH_SURFACE_KINDS)
    .optional()
    .describe('Only for areas that have to do with accounts'),
  identityPosture: z
    .enum(IDENTITY_POSTURES)
    .optional()
    .describe(
      'Who signs in or up: a stored account, the address that agents register with, or the one that the user gave for this chat',
    ),
  requiredCapabilities: z
    .object({
      capabilities: z.array(z.enum(EXTERNAL_CAPABILITIES)),
    })
    .optional()
    .describe(
      'Only what the task itself names or an agent has met, such as a mailed code. That an account is created is no reason.',
    ),
  allowExternalNavigation: z
    .boolean()
    .optional()
    .describe('true only when the user wants other websites opened or checked'),
};
