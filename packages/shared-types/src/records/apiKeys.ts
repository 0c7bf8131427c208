import type { ModelProvider } from '../models.ts';

/** Only the keys that are there. */
export interface ApiKeyRecord extends Partial<Record<ModelProvider, string>> {
  /** Address of a service that speaks the OpenAI protocol; only together with an OpenAI key. */
  openaiBaseURL?: string;
}
