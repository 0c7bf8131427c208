/** What a model looks for in the words of agents. */
export const FAULTS_IN_WORDS =
  'each sentence that tells of something in the app that does not work as it should, and that no filed issue is about. What works, what the app rightly refuses, and what the agent could not do are no faults.';
