/** A fact that speaks against a claim. */
export interface Refutation {
  reason: string;
  /** Tells the agent the fact, and what to do if the claim holds all the same. */
  instruction: string;
  /** Whether a new report of the same takes notice of the fact. Absent when none has to. */
  isAnsweredBy?: (claim: string) => boolean;
  /** It says that something was on no page. A picture, a chart or a file may have shown it all the same. */
  isAbsence?: true;
}
