/** The side panel's steps along a plan's way to the owner: proposing it, revising it, and sending it back. */

import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { field } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { errorLine } from '#pages/kit/sheets/card';
import type { Bucket } from '#shared/budget/heads';
import { planTotals, revisionNeedsOwner } from '#shared/budget/plan/versions';
import { word0250 } from '#shared/budget/words/screen-formats';
import { maxBy } from '#shared/collections';
import { nobodyApprovesBudgets } from '#shared/company/people';
import { openRequest } from '../banners';
import { drafterOf } from '../frame/captain-step';
import { type BudgetContext, hasReport, type YearContext } from '../frame/context';
import { wholeYear } from '../frame/plan-lines';
import type { FlowSpec, SidePanel } from '../frame/side-panel';
import { unsetRefusal } from '../lines/saving';
import { note } from '../parts/text';
import { budgetOfBucket } from '../words/lines';
import { screenMoney0, screenSigned0 } from '../words/money';
import { granted, requiredWords, wordsArea } from './asking';
import { commentFlow } from './comments';

/**
 * Keyed by the figures that `revisionNeedsOwner` gives as its reasons; a further figure there
 * needs its words here.
 */
const THRESHOLD_WORDS = {
  total: 'the total moves more than 5%',
  planned: 'Planned moves more than 10%',
  operational: 'Operational moves more than 10%',
};

const WITHOUT_OWNER = {
  tone: 'warn',
  title: 'This company has no owner yet. ',
  text: 'Once it is proposed, the budget can’t be changed until an owner, or a manager who may approve budgets, has decided.',
} as const;

/**
 * Replaces whatever the panel held and returns the body, so that `proposeFlow` can hand it on to
 * `proposeForm` to be filled further.
 */
function drawForm(panel: SidePanel, title: string, ...content: Content[]): HTMLElement {
  const body = el('div', { class: 'b2-form' }, ...content);
  fill(panel.aside, panel.head(title), body);
  return body;
}

function mainButton(label: string, onClick: Action): HTMLElement {
  return button(label, { kind: 'primary', onClick });
}

/** A proposal is closed to changes until somebody decides, so without an owner it may stay so for good. */
function isForNobody(ctx: BudgetContext): boolean {
  // A revision below the thresholds needs no decision, so for it the lack of an owner is no
  // obstacle. The tone of the verdict is used as the test here, not just as a colour.
  const isAppliedAtOnce = hasReport(ctx) && thresholdWords(ctx)?.tone === 'ok';
  return nobodyApprovesBudgets(ctx, ctx.st.can.approve) && !isAppliedAtOnce;
}

/**
 * Appends to a body that the caller has made, so the form can stand below other content, as it
 * does below the figures in `proposeFlow`.
 */
export function proposeForm(ctx: BudgetContext, panel: SidePanel, body: HTMLElement): void {
  const { mcId, fy } = ctx;
  const words = wordsArea('What drives the year, in a sentence the owner reads');
  const error = errorLine();

  async function propose(): Promise<void> {
    // Lines that are not set yet stop the proposal before any call is made, and the reason appears
    // in the form's own error line.
    const unset = unsetRefusal(ctx);
    if (unset) return error.show(unset);
    // The note is optional, unlike the reason for a revision: an empty one is sent as it is.
    const answer = await granted(error, bridge.budget2Propose(mcId, fy, words.value.trim()));
    if (!answer) return;
    const proposed = isForNobody(ctx)
      ? 'Proposed — it waits for an owner'
      : 'Proposed — the owner gets a push and approves on the iPhone, the Mac or the online bank';
    // Whether the plan was applied is taken from the answer and not from the verdict shown before,
    // which was worked out from the figures this page held.
    await panel.done(
      answer.applied
        ? 'Applied at once: below the owner’s thresholds (5% of the total, 10% of a bucket) — the owner is told, with the reason'
        : proposed,
    );
  }

  body.append(
    panel.live(() => isForNobody(ctx) && banner(WITHOUT_OWNER)),
    field('Note to the owner', words),
    error,
    mainButton(ctx.report?.plan.status === 'revising' ? 'Propose the revision' : 'Propose to the owner', propose),
    note(
      `The owner gets a push and approves on the iPhone, the Mac or the online bank. Nothing is in force until then; ${fy - 1} stays the baseline. `,
      'A revision that moves the total less than 5% and no bucket more than 10% is applied at once and the owner told.',
    ),
  );
}

export function proposeFlow(ctx: BudgetContext, panel: SidePanel): void {
  const figures = panel.live(() => {
    // A first proposal has no verdict, since there is no approved version to measure it against;
    // only the totals are then shown.
    const verdict = hasReport(ctx) && thresholdWords(ctx);
    return [hasReport(ctx) && totals(ctx), verdict && banner(verdict)];
  });
  proposeForm(ctx, panel, drawForm(panel, `Propose · budget ${ctx.fy}`, figures));
}

/**
 * The split into two buckets is shown for a vessel alone; other kinds of plan get just the total.
 */
function totals(ctx: YearContext): HTMLElement {
  const report = wholeYear(ctx);
  const money = (minor: number) => screenMoney0(minor, report.plan.currency);
  const budgetOf = (bucket: Bucket) => money(budgetOfBucket(report, bucket));
  const isYacht = report.plan.kind === 'vessel';
  return keyValues([isYacht && ['Planned', budgetOf('planned')], isYacht && ['Operational', budgetOf('operational')]], {
    spread: true,
    total: ['Total', money(report.totals.budget_minor)],
  });
}

/** Whether a revision goes to the owner. It is measured against what they last approved, not what they were told of. */
export function thresholdWords(year: Pick<YearContext, 'report' | 'detail'>) {
  const { detail } = year;
  const { plan } = year.report;
  const approved = detail?.versions.map(({ body }) => body).filter(({ kind }) => kind === 'approved') ?? [];
  // The highest approved version is the base. Revisions applied without the owner are passed over,
  // so several small steps add up until together they reach a threshold.
  const base = maxBy(approved, ({ version }) => version);
  // There is nothing to compare unless the plan is being revised, its detail has been read and
  // some version was approved.
  if (plan.status !== 'revising' || !detail || !base) return null;

  const bodies = detail.lines.map(({ body }) => body);
  const change = planTotals(bodies).total_minor - base.total_minor;
  // One decimal, with a trailing zero dropped by `Number`: from 200,000 to 209,000 is 4.5, and an
  // exact 5.0 is written 5. A base of zero would divide by zero, so the share is then given as 0.
  // This figure is only for the sentence; the decision comes from `revisionNeedsOwner`.
  const share = base.total_minor === 0 ? 0 : Number(((change * 100) / base.total_minor).toFixed(1));
  // Only the plus is added by hand, as a negative share brings its own minus.
  const moved = `${screenSigned0(change, plan.currency)} (${change >= 0 ? '+' : ''}${share}%) on v${base.version}`;
  const reasons = revisionNeedsOwner(base, bodies).why.map((figure) => THRESHOLD_WORDS[figure]);
  // An open request from the owner sends even a small revision back to them. It is named only when
  // no figure has passed its threshold, since one reason is enough.
  if (reasons.length === 0 && openRequest(year)) reasons.push('the owner asked for changes');
  if (reasons.length > 0) {
    return { tone: 'warn' as const, title: 'Needs the owner’s approval. ', text: `${moved}: ${reasons.join(', ')}.` };
  }
  // `isForNobody` depends on this tone, so changing it would bring back the warning about a
  // missing owner.
  return {
    tone: 'ok' as const,
    title: 'Below the owner’s thresholds. ',
    text: `${moved}: applied at once, and the owner is told with your note.`,
  };
}

/**
 * Asks for a reason and opens the revision; the lines themselves are changed afterwards and then
 * proposed.
 */
export function reviseFlow({ mcId, fy, report }: BudgetContext, panel: SidePanel): void {
  const version = report?.plan.version ?? 1;
  const words = wordsArea('Why the plan changes — the owner reads it beside the change');
  const error = errorLine();

  async function revise(): Promise<void> {
    const reason = requiredWords(words, error, 'Write a reason first');
    // An empty reason ends the chain here, after `requiredWords` has marked the field, and no call
    // is made.
    const answer = reason && (await granted(error, bridge.budget2Revise(mcId, fy, reason)));
    // If the answer names no version, the next number is assumed: a plan at v3 reads “Revising
    // v4”.
    if (answer) await panel.done(`Revising v${answer.version ?? version + 1} — change the lines, then propose it`);
  }

  drawForm(
    panel,
    `Revise · budget ${fy}`,
    note(
      `The approved v${report?.plan.approved_version ?? version} stays in force while the revision is a draft. `,
      'Past 5% of the total or 10% of a bucket it goes back to the owner; below, it is applied and the owner told.',
    ),
    field('Reason', words),
    error,
    mainButton(word0250('calendar.open_revision'), revise),
  );
}

/**
 * One kind of panel serves two purposes. Without `line` the whole plan is sent back; with it the
 * talk about single lines opens, which needs a report, so without one nothing is drawn. A missing
 * `qzid` leaves the choice of line to `commentFlow`.
 */
export function changesFlow(ctx: BudgetContext, panel: SidePanel, { line, qzid }: FlowSpec<'changes'>): void {
  if (!line) askForChanges(ctx, panel);
  else if (hasReport(ctx)) commentFlow(ctx, panel, qzid ?? null);
}

function askForChanges(ctx: BudgetContext, panel: SidePanel): void {
  const { mcId, fy } = ctx;
  const drafter = drafterOf(ctx);
  const words = wordsArea('What should change before you approve?');
  const error = errorLine();

  async function sendBack(): Promise<void> {
    const comment = requiredWords(words, error, 'Write the comment first');
    // Both an empty comment and a refusal leave the form open with its text, and the panel is
    // closed off as done only after the call was granted.
    if (!comment || !(await granted(error, bridge.budget2Changes(mcId, fy, comment, null)))) return;
    await panel.done(
      `Sent back to the ${drafter} with your comment — the draft comes back to you when it is proposed again`,
    );
  }

  drawForm(
    panel,
    'Ask for changes',
    field('Comment', words),
    error,
    mainButton('Send back with the comment', sendBack),
    note(`The draft goes back to the ${drafter} with your comment; nothing is approved.`),
  );
}
