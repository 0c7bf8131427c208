/*
 * Lays out a set of findings: the verdict on top, then the issues to judge, then the areas whose
 * steps can be saved as plans. It holds no state and asks the callbacks for the state of each
 * issue and plan, so every decision shows in the verdict, the cards and the marking of the next
 * issue at once. Clicks go back out with the issue or the area's index attached.
 */
import { type FindingsIssue, shownVerdict } from '@zorvanta/engine-core';
import type { IssueDecision } from '@zorvanta/platform';
import { Bug, ListChecks } from 'lucide-react';
import type { IssueState } from '../../../../parts/issue/useIssueDecisions.ts';
import type { ShownFindings } from './cardData.ts';
import { FindingsIssueCard } from './FindingsIssueCard.tsx';
import styles from './FindingsReport.module.css';
import { SectionHeader } from './SectionHeader.tsx';
import type { SavedPlan } from './savedPlans.ts';
import { TestedAreaRow } from './TestedAreaRow.tsx';
import { VerdictBanner } from './VerdictBanner.tsx';

interface FindingsReportProps {
  data: ShownFindings;
  /** Names the card in the whole transcript. */
  place: string;
  /**
   * Passed on to the issue cards, which need it to load their screenshots.
   */
  projectId: string;
  /** The user is to decide here next. */
  isLatest: boolean;
  /**
   * Asked several times per render, so it should be a cheap lookup.
   */
  stateOf: (issue: FindingsIssue) => IssueState;
  /**
   * No decision means that the earlier one is taken back.
   */
  onDecide: (issue: FindingsIssue, decision?: IssueDecision) => void;
  onCopied: (issue: FindingsIssue) => void;
  onRetest: (issue: FindingsIssue) => void;
  /** By the area's place in the data. */
  planOf: (place: number) => SavedPlan;
  onSavePlan: (place: number) => Promise<void>;
  onOpenPlan: (place: number) => void;
}

/** What the agents have found, for the user to judge. */
export function FindingsReport(props: FindingsReportProps) {
  const { data, projectId, isLatest, stateOf, planOf } = props;
  const { reported_issues: issues, tested_areas, verdict } = data;
  // Makes a test for one state, in the form that shownVerdict takes. Through it the banner takes
  // account of issues that were dismissed or resolved since the findings came in.
  const isIn = (state: IssueState) => (issue: FindingsIssue) => stateOf(issue) === state;
  // At most one issue is marked, the first undecided one. In an older card none is, so its Confirm
  // buttons stay plain.
  const next = isLatest ? issues.find(issue => !stateOf(issue)) : undefined;
  // The index is attached before filtering, because plans are saved and looked up by it. If the
  // second of three areas has no steps, places 0 and 2 remain; numbering after the filter would
  // save the third area as the second.
  const drafts = tested_areas
    .map((area, place) => ({ area, place }))
    .filter(({ area }) => area.draft_steps?.length);
  return (
    <fieldset aria-label="Findings" className={styles.report}>
      {verdict && (
        <VerdictBanner
          verdict={shownVerdict({ ...data, verdict }, isIn('dismissed'), isIn('resolved'))}
          areas={tested_areas}
          places={data.places}
        />
      )}
      {issues.length > 0 && (
        <div>
          <SectionHeader
            icon={Bug}
            label="Review possible issues"
            subtitle="Confirm the issues you want to keep on the issues page."
          />
          <ul className={styles.list}>
            {issues.map(issue => (
              <FindingsIssueCard
                key={issue.id}
                place={`${props.place}/${issue.id}`}
                issue={issue}
                state={stateOf(issue)}
                projectId={projectId}
                isNext={issue === next}
                onDecide={decision => props.onDecide(issue, decision)}
                onCopied={() => props.onCopied(issue)}
                onRetest={() => props.onRetest(issue)}
              />
            ))}
          </ul>
        </div>
      )}
      {PLAN_LISTS.map(({ label, subtitle, isUntried }) => {
        // An area that says nothing about it counts as tested. The number shown starts at 1 in
        // each list and is only for reading, while `place` stays the key for saving and opening. A
        // list without entries gets no header either.
        const listed = drafts.filter(({ area }) => (area.is_untried ?? false) === isUntried);
        return (
          listed.length > 0 && (
            <div key={label}>
              <SectionHeader icon={ListChecks} label={label} subtitle={subtitle} />
              <ol className={styles.list}>
                {listed.map(({ area, place }, index) => (
                  <TestedAreaRow
                    key={place}
                    place={`${props.place}/${place}`}
                    number={index + 1}
                    area={area}
                    plan={planOf(place)}
                    onSave={() => props.onSavePlan(place)}
                    onOpen={() => props.onOpenPlan(place)}
                  />
                ))}
              </ol>
            </div>
          )
        );
      })}
    </fieldset>
  );
}

/**
 * The two values of isUntried split the drafts completely, so each one appears in exactly one
 * list.
 */
const PLAN_LISTS = [
  { label: 'What was just tested', subtitle: 'Save these to rerun anytime.', isUntried: false },
  { label: 'Plans that nobody has run yet', subtitle: 'Save these to run them.', isUntried: true },
];
