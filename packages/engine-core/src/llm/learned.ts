/** What providers have said of their models since the process began, so that nobody is refused the same thing twice. */
export const learned = {
  /** By the name of a model that is gone: who answers in its place. */
  successors: new Map<string, string>(),
  /** Models that read no pictures. */
  textOnly: new Set<string>(),
  /** Models that have refused a setting which is only a wish of ours. */
  plain: new Set<string>(),
  /** Models that take no tools at the older of OpenAI's two interfaces. */
  newerOnly: new Set<string>(),
};
