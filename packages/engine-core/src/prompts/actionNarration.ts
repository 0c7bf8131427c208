/** Every action's schema asks for these two fields. They are explained here once, since models read all schemas anew at every call. */
export const ACTION_NARRATION =
  '- With each action tell its `intent`, a short sentence that the user reads while you work, and the `screen` that you are on, by the same name each time.';
