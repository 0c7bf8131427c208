/** As a reader of reports names the sentence that holds these words, or one that is nowhere. */
export const faultIn = (question: string, words: string) => {
  const sentences = question.split(/\((?=S\d+\) )/).slice(1);
  const sentence = sentences.find(each => each.includes(words))?.split(')')[0] ?? 'S0';
  return { sentence, severity: 'medium' };
};

/** What a good reader says of the request when all of it was tested, whatever an earlier card had left over. */
export function allTested(prompt: string) {
  const [, left = ''] = /with this very name as [^\n]*\n([\s\S]*?)\n\n/.exec(prompt) ?? [];
  const names = Array.from(left.matchAll(/^- (.*)$/gm), ([, name]) => name!);
  return ['All', ...names].map(part => ({ part, takes: 'To use it', deeds: [1] }));
}
