/** As a reader of reports names the sentence that holds these words, or one that is nowhere. */
export const faultIn = (question: string, words: string) => {
  const sentences = question.split(/\((?=S\d+\) )/).slice(1);
  const sentence = sentences.find(each => each.includes(words))?.split(')')[0] ?? 'S0';
  return { sentence, severity: 'medium' };
};
