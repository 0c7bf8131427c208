// News and research on a schedule, which the product does not do.

const EVERY_DAY = '(?:every|each)\\s+day|every\\s+morning';
const DIGEST = '(?:digest|research|summar|answer|list|report)';
const SCOPE_OUT_PATTERNS = [
  `\\b(?:daily|morning|${EVERY_DAY})\\b.*\\b${DIGEST}`,
  `\\b${DIGEST}.*\\b(?:daily|morning|${EVERY_DAY})`,
  '\\b(?:research|news|digest)\\s+(?:agent|bot|assistant)\\b',
  `\\bscheduled\\s+${DIGEST}`,
].map(pattern => new RegExp(pattern, 'i'));

/** An order to the agent itself. "The daily summary never arrives" is told of an app. */
const ORDER =
  /^\W*(?:(?:hi|hey|hello|please|can|could|would|will|you|i|want|need|to)\W+)*(?:(?:send|give|get|bring|write|make|mail|e-?mail|prepare|provide) (?:me|us)|be (?:my|our|an?))\b/i;
/** "Open the daily deals page and report issues" is work on an app all the same. */
const TESTING =
  /\b(?:re-?)?(?:test|check|verif|validat|explor|audit|inspect|open|click|bugs?\b|issues?\b|regression|pages?\b|screens?\b|flows?\b|forms?\b|buttons?\b|apps?\b|site|plans?\b)/i;

export const isScopeOutRequest = (text: string): boolean =>
  ORDER.test(text) && SCOPE_OUT_PATTERNS.some(pattern => pattern.test(text)) && !TESTING.test(text);
