import type { EvidenceAction } from '../../contracts/loop.ts';
import type { OutlineNode } from '../../reading/outline.ts';

/** Knows one way in which claims are wrong. Answers nothing when the claim is none of its business. */
export type Rule = (claim: string, evidence: Evidence) => Refutation | undefined;

/** A fact that speaks against a claim. */
export interface Refutation {
  reason: string;
  /** Tells the agent the fact, and what to do if the claim holds all the same. */
  instruction: string;
  /** Whether a new report of the same takes notice of the fact. Absent when none has to. */
  isAnsweredBy?: (claim: string) => boolean;
  /** It says that something was on no page. A picture, a chart or a file may have shown it all the same. */
  isAbsence?: true;
  /** Recorded by the browser, whatever the words of the claim mean: it holds without a judge. */
  isRecorded?: true;
}

/** What the browser recorded, in the form in which the rules read it. */
export interface Evidence {
  /** All of this run, oldest first. */
  actions: readonly EvidenceAction[];
  /** Those that did something with the app itself. */
  interactions: readonly EvidenceAction[];
  /** As it is now; empty when there is none to go by. */
  page: Page;
  /** All pages that the agent has seen; absent when they cannot be read. */
  seenPages?: readonly Page[];
  /** The outlines of all these pages, as they are written. */
  outlines: string;
}

export type Page = readonly OutlineNode[];
