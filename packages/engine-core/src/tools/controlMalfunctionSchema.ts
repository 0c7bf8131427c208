import { z } from 'zod';

/** A control that was used and did not do what it promises, as a block and a final report both tell it. */
export const observed_control_malfunction_schema = z.object({
  control: z
    .string()
    .max(120)
    .describe('The specific enabled control that was interacted with (e.g. "Send Message button")'),
  expectedOutcome: z
    .string()
    .max(200)
    .describe('The product outcome that should have appeared after the interaction'),
  observedOutcome: z
    .string()
    .max(200)
    .describe('What actually happened after the interaction was confirmed (e.g. "page did not change")'),
  attempts: z
    .number()
    .int()
    .min(1)
    .max(5)
    .optional()
    .describe('How many times the same enabled control was tried before reporting (1-5)'),
});
