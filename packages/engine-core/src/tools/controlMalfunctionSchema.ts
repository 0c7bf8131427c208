import { z } from 'zod';

/** A control that was used and did not do what it promises, as a block and a final report both tell it. */
export const observed_control_malfunction_schema = z.object({
  control: z.string().max(120),
  expectedOutcome: z.string().max(200),
  observedOutcome: z.string().max(200),
  /** How often it was tried. */
  attempts: z.number().int().min(1).max(5).optional(),
});
