import { expect, test } from 'vitest';
import { friendlyLlmErrorText } from './llmErrorText.ts';

const openai = { modelId: 'openai:gpt-9' };
const google = { modelId: 'google:gemini-9' };
const own = { modelId: 'openai:llama', openaiBaseURL: 'http://me:secret@localhost:11434/v1' };

const KEY = /^(?:Google|OpenAI|Anthropic) does not accept the API key.*in Settings\.$/;
const MODEL =
  /^(?:Google|OpenAI|Anthropic|The OpenAI-compatible service at localhost:11434) does not offer the model ".+"\. .*"AI Model"\.$/;

// As the services word them.
test.each([
  ['Incorrect API key provided: sk-1***.', openai, KEY],
  ['API key not valid. Please pass a valid API key.', google, KEY],
  ['API key expired. Please renew the API key.', google, KEY],
  ['invalid x-api-key', { modelId: 'anthropic:claude' }, KEY],
  ['Unauthorized', { ...openai, statusCode: 401 }, KEY],
  ['The model `gpt-9` does not exist or you do not have access to it.', openai, MODEL],
  [
    'models/gemini-9 is not found for API version v1beta, or is not supported for generateContent.',
    google,
    MODEL,
  ],
  ['model: claude-9', { modelId: 'anthropic:claude-9', statusCode: 404 }, MODEL],
  ['model "llama" not found, try pulling it first', own, MODEL],
  [
    'You exceeded your current quota, please check your plan and billing details.',
    openai,
    /quota of OpenAI\./,
  ],
  [
    'You exceeded your current quota. * Quota exceeded for metric: generate_content_free_tier_requests',
    google,
    /free-tier/,
  ],
  ['Your credit balance is too low to access the Anthropic API.', {}, /quota of the model provider\./],
  [
    'Cannot connect to API: getaddrinfo ENOTFOUND api.openai.com',
    openai,
    /^OpenAI cannot be reached.*internet/,
  ],
  [
    '404 page not found',
    { ...own, statusCode: 404 },
    /^The OpenAI-.* at localhost:11434 cannot be reached.*base URL/,
  ],
  ['Invalid JSON response', google, /^The answer of Google could not be read\..*try again/],
  ['Response did not contain any choices.', own, /^The answer of the OpenAI-.* could not be read/],
  [
    'Forbidden',
    { ...google, statusCode: 403, proxy: 'proxy.corp:3128' },
    /^The proxy .*\(proxy\.corp:3128\)/,
  ],
  ['', { ...google, statusCode: 407 }, /^The proxy of your network refuses calls to Google\./],
  [
    'Generative Language API is disabled',
    { ...google, statusCode: 403 },
    /^Google does not allow this call: G/,
  ],
  [
    'Your project has exceeded its monthly spending cap.',
    { ...google, statusCode: 429 },
    /^The cap on the costs/,
  ],
  [
    'You have reached your specified API usage limits.',
    { ...openai, statusCode: 400 },
    /^The cap on the costs/,
  ],
  ['{"error":{"message":"Too odd"}}', openai, /^Too odd$/],
])('%s', (text, call, words) => {
  const shown = friendlyLlmErrorText(text, call);
  expect(shown).toMatch(words);
  // Several places word the same failure, and some know less of it.
  expect(friendlyLlmErrorText(shown)).toBe(shown);
});

test.each([
  ['The input token count exceeds the maximum number of tokens allowed', { ...google, statusCode: 429 }],
  ['User location is not supported for the API use.', { ...google, statusCode: 401 }],
  ['Unable to process input image', { ...google, statusCode: 400 }],
])('what agents react to stays as it is: %s', (text, call) => {
  expect(friendlyLlmErrorText(text, call)).toBe(text);
});
