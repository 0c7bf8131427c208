/** Only the keys that are there. */
export interface ApiKeyRecord {
  google?: string;
  anthropic?: string;
  openai?: string;
  /** Address of a service that speaks the OpenAI protocol; only together with an OpenAI key. */
  openaiBaseURL?: string;
}
