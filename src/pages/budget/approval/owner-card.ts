/** What stands over the overview of a proposed plan: the owner's decision, or for the others that it waits. */
import { VAT_WORDS } from '#shared/budget/words/states';
import './approval.css';
import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { linesFingerprint } from '#shared/budget/plan/versions';
import type { Changes } from '#shared/budget/report/records';
import { pctSigned } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { dayIn } from '#shared/written-days';
import { hasBegun, isViewOnly, type YearContext } from '../frame/context';
import { perView } from '../frame/kept-reads';
import { wholeYear } from '../frame/plan-lines';
import { closeAside, openAside } from '../frame/side-panel';
import { labelled, note } from '../parts/text';
import { shownVersion } from '../words/approvals';
import { budgetMakeUp } from '../words/lines';
import { screenMoney0, screenSigned0 } from '../words/money';
import { noteTitle, proposerRole } from '../words/people';
import { granted } from './asking';
import { changeList, changeRow } from './story';

/**
 * In basis points, so −100%: the whole budget of a line is gone.
 */
const REMOVED_BP = -10_000;

/** A plan that changed under the card is synced and painted again, and the owner must still read why. */
const refusalOf = perView(() => ({ sentence: null as string | null }));

/**
 * Decides between the card with the buttons and the plain banner. The right to approve is not
 * enough while the page is open for viewing only.
 */
export function awaitsMyApproval(ctx: YearContext): boolean {
  return ctx.report.plan.status === 'proposed' && ctx.st.can.approve && !isViewOnly(ctx);
}

/**
 * The owner's card is tried first. For everybody else a proposed plan shows the waiting banner
 * once `hasBegun` holds, and a plan in any other status shows nothing.
 */
export function proposalCard(ctx: YearContext): HTMLElement | null {
  if (awaitsMyApproval(ctx)) return ownerCard(ctx);
  return ctx.report.plan.status === 'proposed' && hasBegun(ctx) ? waitingCard(ctx) : null;
}

function ownerCard(ctx: YearContext): HTMLElement {
  const report = wholeYear(ctx);
  const { plan, totals, reserve, changes } = report;
  const { proposed, currency } = plan;
  // The same number stands in the heading, in the closing note and in the call that approves, so
  // the reader approves the version they were shown.
  const version = shownVersion(plan);
  const makeUp = joinPresent([
    budgetMakeUp(report),
    reserve && `plus ${screenMoney0(reserve.target_annual_minor, currency)} set aside for the reserve`,
    VAT_WORDS,
  ]);
  const content = stack(
    { gap: 3 },
    row(
      { justify: 'space-between', wrap: true },
      eyebrow(`Budget ${plan.fiscal_year} · version ${version} proposed`),
      proposed && chip(`Proposed by the ${proposerRole(ctx)} · ${dayIn(proposed.at, plan.time_zone)}`, 'warn'),
    ),
    stack({ gap: 1 }, headlineAmount(screenMoney0(totals.budget_minor, currency), { large: true }), note(makeUp)),
    proposed?.note &&
      el('blockquote', { class: 'b2-quote' }, `“${proposed.note}”`, muted(` · the ${proposerRole(ctx)}`)),
    changes && changesBox(changes, currency),
    decision(ctx, version),
    note(
      `Approving locks version ${version} as the baseline. Later revisions show as Original · Current · Δ with each reason (the Versions tab). `,
      'They come back to you when the total moves more than 5% or a bucket more than 10%.',
    ),
  );
  return labelled('Waiting for your approval', card({ class: 'b2-owner' }, content));
}

/**
 * The sentence of a refusal is kept outside the card, because a repaint replaces the card and its
 * error line. Each new card starts by showing what was kept.
 */
function decision(ctx: YearContext, version: number): Content {
  // What is approved is what this card shows, even when a newer plan has been read since it was drawn.
  const { mcId, fy, detail } = ctx;
  const refusal = refusalOf(ctx);
  const error = errorLine();
  error.show(refusal.sentence);
  // Stored first, then shown. If the card has been replaced meanwhile, its error line is no longer
  // in the page, and only a repaint brings the sentence up. `granted` passes null at the start of
  // a new try, which clears the old refusal.
  const show = (sentence: string | null) => {
    refusal.sentence = sentence;
    if (error.isConnected) error.show(sentence);
    else ctx.paint();
  };

  async function approve(): Promise<void> {
    // The button is disabled without the detail, as there would be no lines to take a fingerprint
    // of.
    if (!detail) return;
    // The version and the fingerprint of the lines go along together, so the call says exactly
    // which content was agreed to, beyond its number.
    const answer = await granted({ show }, bridge.budget2Approve(mcId, fy, version, linesFingerprint(detail.lines)));
    if (!answer) return;
    // Whatever is open beside the card speaks of a proposal that still waits.
    closeAside(ctx);
    toast(`Approved — version ${answer.version ?? version} is the baseline from now on`);
    // Last, as the card drawn from the old context still says that the plan is waiting.
    await ctx.reload();
  }

  return [
    row(
      { wrap: true },
      button('Approve budget', { kind: 'primary', disabled: !detail, onClick: approve }),
      button('Ask for changes…', { onClick: () => openAside(ctx, { kind: 'changes' }) }),
      button('Comment on a line', { onClick: () => openAside(ctx, { kind: 'changes', line: true }) }),
    ),
    error,
  ];
}

/**
 * Shows the first `max` changes and folds the rest into one row. With 11 changes and the usual 8,
 * the last row reads “3 smaller changes” with their sum. Nothing is sorted here, so the list has
 * to arrive with the largest first.
 */
export function changesBox(changes: Changes, ccy: string, max = 8): HTMLElement {
  const rows = changes.lines.slice(0, max).map(({ name, reason, delta_minor, delta_bp }) => {
    // No share is shown where there is none to give, or where the line was removed, for which
    // −100% would add nothing to the reason.
    const share = delta_bp !== null && delta_bp !== REMOVED_BP && muted(pctSigned(delta_bp));
    return changeRow(name, reason.text, [screenSigned0(delta_minor, ccy), share]);
  });
  const smaller = changes.lines.slice(max);
  const smallerChange = sumBy(smaller, (line) => line.delta_minor);
  // Start, end and difference come from the report itself and are not added up from the rows.
  const total = `Total · ${screenMoney0(changes.from_minor, ccy)} → ${screenMoney0(changes.to_minor, ccy)}`;
  return changeList(
    changes.title,
    rows,
    smaller.length > 0 &&
      changeRow(null, plural(smaller.length, 'smaller change'), muted(screenSigned0(smallerChange, ccy))),
    changeRow(strong(total), null, strong(screenSigned0(changes.delta_minor, ccy))),
  );
}

/**
 * The day and the note both depend on `proposed`; without it the title stands alone and the note
 * is left out.
 */
function waitingCard(ctx: YearContext): HTMLElement {
  const { proposed, time_zone } = ctx.report.plan;
  return banner({
    tone: 'busy',
    title: `${joinPresent(['Proposed to the owner', proposed && dayIn(proposed.at, time_zone)])}. `,
    text: [
      'It is in force once the owner approves it.',
      proposed?.note && el('div', {}, `${noteTitle(ctx)}: “${proposed.note}”`),
    ],
  });
}
