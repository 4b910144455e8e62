/** The Versions tab of a yacht's year that has not started: the story of its plan so far. */
import { banner } from '#pages/kit/banner';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import { list } from '#pages/kit/list';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { dayLong, nearTime } from '#shared/written-days';
import { askedBanner, changedCompact } from '../../approval/story';
import { bridgeTable, monthsTables, setTotalTable, whyWords } from '../../approval/story-tables';
import type { BudgetContext, Head, YearContext } from '../../frame/context';
import { wholeYear } from '../../frame/plan-lines';
import { note } from '../../parts/text';
import { quoted, shownVersion } from '../../words/approvals';
import { atWords, numWord } from '../../words/days';
import { screenMoney2 } from '../../words/money';
import { ownerName, personName, readerRoles, waitingTitle } from '../../words/people';
import { eventRow } from '../history';
import { type Story, shapedLines, stepsOf, storyOf } from './steps';
import { againstTable, proposalTable } from './tables';

/**
 * Without `detail` the answer is false, even when the report shows a year with nothing elapsed,
 * because `plan` is then empty. A plan under revision does not count as not started either.
 */
export function notStarted({ report, detail }: Pick<BudgetContext, 'report' | 'detail'>): boolean {
  const plan = detail && report?.plan;
  return plan?.kind === 'vessel' && plan.elapsed_bp === 0 && plan.status !== 'revising';
}

export function yearVersionsHead({ fy }: YearContext): Head {
  return { title: `Versions · ${fy}`, crumbs: [`Budget ${fy}`, 'Versions'] };
}

export function yearVersionsView(shown: YearContext): Child[] {
  // Only the copy gets the whole year's report; the context on screen keeps its own. Everything
  // below should take `ctx`, or cards side by side could state figures from different reports.
  const ctx = { ...shown, report: wholeYear(shown) };
  const { fiscal_year: fy, status, time_zone } = ctx.report.plan;
  const story = storyOf(ctx);
  // The fallback has to fit the same sentence: "The proposal of Mon 19 Oct is back to a draft" or
  // "The proposal of the owner is back to a draft".
  const proposed = story.proposed ? dayLong(story.proposed.at, time_zone) : 'the owner';
  const moves = ctx.detail?.moves.length ?? 0;
  const steps = stepsOf(ctx, story).map((step) => eventRow(step));
  // Built once and placed in one of two ways: alone when the plan is approved, otherwise beside
  // the card that tells of the bridge to come.
  const version = card(
    { title: status === 'approved' ? `Version ${shownVersion(ctx.report.plan)}` : 'Version' },
    note(versionWords(ctx, story)),
  );
  return [
    status === 'proposed' && banner({ tone: 'busy', title: waitingTitle(ctx, fy), text: waitingWords(ctx, story) }),
    askedBanner(ctx, `Sent to ${readerRoles(ctx)}. The proposal of ${proposed} is back to a draft.`),
    card({ title: `Every step · ${fy}`, flush: true }, list(steps)),
    card({ title: `Moves · ${fy}` }, note(moves > 0 ? `${plural(moves, 'move')} in ${fy}.` : `No moves in ${fy} yet.`)),
    status === 'approved' ? version : el('div', { class: 'b2-columns b2-level' }, version, bridgeToCome(ctx)),
    ...tables(ctx, story),
  ];
}

function waitingWords(ctx: YearContext, { proposed, again }: Story): string {
  const { plan, totals } = ctx.report;
  // Both are needed: a repeated proposal without its entry in the story falls through to the
  // first-proposal wording, which can do without a date.
  if (again && proposed) {
    const when = joinPresent([`Proposed again ${atWords(proposed.at, plan.time_zone)}`, quoted(proposed.note)]);
    // The full stop is added only when there is no note; with one, the sentence ends on the quoted
    // note.
    return `${when}${proposed.note ? '' : '.'} Read-only while ${ownerName(ctx)} decides.`;
  }
  const day = proposed ? ` on ${dayLong(proposed.at, plan.time_zone)}` : '';
  // When the proposal or the name of its author is lacking, the sentence still reads, with "the
  // captain" in that place.
  const by = personName(ctx, proposed?.by) ?? 'the captain';
  return `Proposed v${shownVersion(plan)}${day} by ${by} · ${screenMoney2(totals.budget_minor, plan.currency)}. ${capitalize(ownerName(ctx, true))} approves it on iPhone or in the online bank; here it is read-only.`;
}

/**
 * Draft and approved return early, so the last wording serves every other status, not just
 * "proposed".
 */
function versionWords(ctx: YearContext, { again, fingerprint }: Story): string {
  const { plan } = ctx.report;
  const owner = ownerName(ctx);
  if (plan.status === 'draft')
    return `A draft is not a version: proposing it again makes the version ${owner} decides.`;
  if (plan.status === 'approved') {
    // An empty fingerprint removes the brackets as well, since `&&` then yields the empty text. It
    // must stay a string: null or undefined would be printed as a word.
    return `Versions are never edited, only followed. ${capitalize(owner)}’s approval stays tied to the version they signed${fingerprint && ` (${fingerprint})`}.`;
  }
  const which = joinPresent([`Version ${shownVersion(plan)} as proposed${again ? ' again' : ''}`, fingerprint]);
  return again
    ? `${which}. ${capitalize(owner)}’s decision stays tied to this version.`
    : `${which}. Versions are never edited, only followed; ${owner}’s decision stays tied to the version they read.`;
}

function bridgeToCome(ctx: YearContext): HTMLElement {
  const previous = ctx.detail?.previous;
  // The year is counted back from the one on screen, so 2027 gives "2026 outturn", whether or not
  // a previous year was read.
  const from = `${ctx.fy - 1} outturn`;
  // Without a previous year the amount and its brackets are left out and the sentence still holds.
  const outturn = previous ? ` (${screenMoney2(previous.projected_minor, ctx.ccy())})` : '';
  return card(
    { title: `From the ${from}` },
    note(
      `Once ${ownerName(ctx)} approves, this page shows the bridge from the ${from}${outturn} to the approved budget. `,
      'The bridge ends at the approved budget, never at a proposal or a draft.',
    ),
  );
}

/**
 * The status picks the tables: a draft shows its shaped months, an approved plan its total and the
 * bridge, and anything else the total with what changed.
 */
function tables(ctx: YearContext, story: Story): Child[] {
  const { plan, changes } = ctx.report;
  if (plan.status === 'draft') return [shapedMonths(ctx, story)];
  if (plan.status === 'approved') {
    // The comparison with the proposal comes first; the plain total stands in when proposalTable
    // has nothing to give.
    return [proposalTable(ctx) ?? setTotalTable(ctx, 'approved'), bridgeTable(ctx, { why: whyWords(ctx) })];
  }
  // With no `changes` in the report only the total is shown. Otherwise a repeated proposal gets
  // the compact list and a first one the full comparison.
  return [
    setTotalTable(ctx, 'proposed again'),
    changes &&
      (story.again
        ? changedCompact(ctx, `Against the ${changes.against.fiscal_year} budget`)
        : againstTable(ctx, changes)),
  ];
}

function shapedMonths(ctx: YearContext, { copied }: Story): HTMLElement | null {
  const { at } = shapedLines(ctx);
  // A draft whose lines carry no shaping time has no such table, so the page ends with the cards
  // above.
  if (!at) return null;
  const { plan, totals } = ctx.report;
  const time = nearTime(at, plan.time_zone);
  // The trips are named only when the story has a copy; without one the note runs straight on from
  // the time.
  const trips = copied
    ? ` (the ${numWord(copied.periods)} ${pluralWord(copied.periods, 'owner trip')} copied to ${ctx.fy})`
    : '';
  // The title and the note both take their time from `at` in the plan's zone, not the reader's.
  // The total in the note is the plan's own, as shaping moves money between months but not between
  // years.
  return monthsTables(ctx, {
    title: `Months · ${ctx.fy} draft · shaped from the calendar ${atWords(at, plan.time_zone)}`,
    note: `The lines marked “shaped” carry the calendar shape from ${time}${trips}; F and D lines keep their months. Every line keeps its year: the total is still ${screenMoney2(totals.budget_minor, plan.currency)}.`,
  });
}
