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
  /** Models that take their thoughts back only behind the very words that they were about. */
  bound: new Set<string>(),
  /** Models that go on only when they can read what they thought before. */
  rereading: new Set<string>(),
  /** Models whose thoughts have left no room for their answer. */
  thoughtful: new Set<string>(),
  /** What is known of models on servers of the user's own. */
  ownModels: new Map<string, OwnModel>(),
};

export interface OwnModel {
  /** In tokens; absent where the server does not tell. */
  context?: number;
  /** The most of a request that was read whole. */
  charsAToken?: number;
  /** How long an agent has waited for its latest answer. */
  answeredInMs?: number;
}
