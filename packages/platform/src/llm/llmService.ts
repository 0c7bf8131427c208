import type { GeminiRequest, TextGenerationRequest, TextGenerationResult } from '@zorvanta/shared/records';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { llmAccessService } from './llmAccess.ts';

/** For single questions of the screens. Agents have a model of their own. */
export const llmService = {
  /** A raw request to Gemini; answers the provider's response as it came. */
  async generateContent(request: GeminiRequest, signal?: AbortSignal): Promise<unknown> {
    const llm = getDesktopApi()?.llm;
    if (!llm) throw new Error('LLM service not available on this platform');
    const { google } = await llmAccessService.getAllApiKeys();
    if (!google) throw new Error('No API key configured. Add your Gemini API key in Settings.');
    return llm.generateContent({ ...request, apiKey: google }, signal);
  },

  async generateText(
    request: Omit<TextGenerationRequest, 'apiKeys'>,
    signal?: AbortSignal,
  ): Promise<TextGenerationResult> {
    const apiKeys = await llmAccessService.getAllApiKeys();
    const llm = getDesktopApi()?.llm;
    if (llm) return llm.generateText({ ...request, apiKeys }, signal);
    const { generateDirectly } = await import('./directCall.ts');
    return generateDirectly({ ...request, apiKeys }, signal);
  },
};
