/** "Versions & moves": how a yacht's running year came from its first version to the plan in force. It only reads. */
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { list } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import type { VersionBody } from '#shared/budget/plan/records';
import { joinPresent } from '#shared/text';
import { dayIn, dayTime, nearTime } from '#shared/written-days';
import { otherYearOf } from '../../approval/previous-year';
import { bridgeTable, whyWords } from '../../approval/story-tables';
import { type Head, hasBegun, isViewOnly, type YearContext } from '../../frame/context';
import { note } from '../../parts/text';
import { howOf, versionInForce } from '../../words/approvals';
import { ownerName, personName } from '../../words/people';
import { eventRow, versionsOf } from '../history';
import { MOVE_CHIPS } from '../moves-card';
import { type History, type Revised, revised } from './comparison';
import { comparisonCard, monthsCard, servedMonthsCard } from './tables';
import {
  approvedEvent,
  isTold,
  moveEvent,
  ownersVersionWords,
  revisingEvent,
  revisionOf,
  toldEvent,
  toldWords,
  versionsLine,
} from './words';

/**
 * The order here is the order of the groups on the card. Cancelled moves are not in it, so the
 * card leaves them out.
 */
const LISTED_STATES = ['asked', 'applied', 'declined'] as const;
/**
 * versionRows puts this class on the row and the banner's link searches for it, so both must use
 * the one name.
 */
const REVISING_ROW = 'b2-revising-row';

/**
 * Only an approved plan of a vessel whose year has begun qualifies, and its detail must be loaded,
 * since the view takes lines, moves and the revision from it.
 */
export function hasRunningVersions(ctx: YearContext): boolean {
  const { kind, status } = ctx.report.plan;
  return ctx.detail !== null && kind === 'vessel' && status === 'approved' && hasBegun(ctx);
}

export function runningVersionsHead(ctx: YearContext): Head {
  return {
    title: 'Versions & moves',
    crumbs: ['Budget', 'Versions'],
    chips: [
      chip(`Approved v${versionInForce(ctx.report.plan)}`, 'ok', { dot: true }),
      versionsOf(ctx).at(-1)?.kind === 'told' && chip(`told to ${ownerName(ctx)}`),
    ],
  };
}

/**
 * Builds one history from two kinds of data: versions as they were frozen, and the lines and moves
 * as they stand now. All cards read that same history, so their figures agree. Versions must come
 * oldest first, because the first and last entries are taken as the original and the current one.
 */
export function runningVersionsView(ctx: YearContext): Content {
  const { detail, report } = ctx;
  const versions = versionsOf(ctx);
  const [original, current] = [versions[0], versions.at(-1)];
  // Covers a missing detail as well as an empty list of versions, and narrows all three for the
  // code below.
  if (!detail || !original || !current) {
    return card(
      {},
      emptyState({ text: `No version of ${ctx.fy} yet: the first is the one ${ownerName(ctx)} approves.` }),
    );
  }
  const { lines, moves } = detail;
  // With a single version the original stands in as its own predecessor. It does no harm, for
  // revised returns null for version 1 and the card of moved months is then left out.
  const previous = versions.at(-2) ?? original;
  const { revision: revisedWhen } = detail.plan.body;
  const history = { plan: report.plan, original, previous, current, revision: revisedWhen, lines, moves };
  const revision = revised(history);
  return [
    toldBanner(ctx, history, revision),
    comparisonCard(ctx, history, revision),
    revision && movedMonths(ctx, history, revision),
    versionsCard(ctx, history, versions),
    movesOfYear(ctx, history),
    nextBridge(ctx),
  ];
}

/**
 * Appears only when the current version was told and the plan records a revision. Without a known
 * effect it does not claim that the years were kept.
 */
function toldBanner(ctx: YearContext, { plan, current, revision }: History, effect: Revised | null): Child {
  if (!isTold(current) || !revision) return null;
  // The row is looked up on the click, since the banner is built before the card that holds it.
  const showRow = () =>
    ctx.page.querySelector(`.${REVISING_ROW}`)?.scrollIntoView({ behavior: 'smooth', block: 'center' });
  return banner({
    tone: 'ok',
    ...toldWords(ctx, current, revision, effect?.keepsYears ?? false),
    actions: linkButton(`Revising v${current.version} · ${nearTime(revision.at, plan.time_zone)}`, showRow),
  });
}

/**
 * A view-only reader gets the months that came with the facts. If there are none, or the list is
 * empty, the card falls back on the months worked out from the history.
 */
function movedMonths(ctx: YearContext, history: History, revision: Revised): Child {
  const served = isViewOnly(ctx) ? ctx.facts?.revision_months?.moved : null;
  return served?.length ? servedMonthsCard(ctx, served, history.current.version) : monthsCard(ctx, history, revision);
}

function asideRow(words: string): HTMLElement {
  return el('p', { class: 'b2-list-note k-muted' }, words);
}

/**
 * A told version gives the telling first and its revising below, in line with the newest-first
 * order of the card. Without a revision on record, only the telling remains. A version neither
 * told nor approved gives no rows.
 */
function versionRows(ctx: YearContext, history: History, version: VersionBody): Child[] {
  if (isTold(version)) {
    const revision = revisionOf(history, version);
    return [
      eventRow(toldEvent(ctx, version, revision)),
      revision && el('div', { class: REVISING_ROW }, eventRow(revisingEvent(ctx, version, revision))),
    ];
  }
  if (!version.approved) return [];
  return [
    eventRow(approvedEvent(ctx, version, version.approved)),
    isViewOnly(ctx) && asideRow(ownersVersionWords(ctx, version)),
  ];
}

/**
 * toReversed makes a new array, so the caller's versions stay oldest first, as the line of
 * versions and the rest of the page expect.
 */
function versionsCard(ctx: YearContext, history: History, versions: readonly VersionBody[]): HTMLElement {
  return card(
    {
      title: `Every version · ${ctx.fy}`,
      flush: true,
      footer: note(
        'Versions are never edited, only followed. The owner’s approval stays tied to the version they signed.',
      ),
    },
    list(
      isViewOnly(ctx) && asideRow(versionsLine(history, versions)),
      versions.toReversed().flatMap((version) => versionRows(ctx, history, version)),
    ),
  );
}

/**
 * Every listed state keeps its heading, even with a count of 0. Within a group the moves keep the
 * order of the history, the most recently changed first.
 */
function movesOfYear(ctx: YearContext, { moves }: History): HTMLElement {
  const groups = LISTED_STATES.flatMap((state) => {
    const rows = moves.filter((move) => move.state === state).map((move) => eventRow(moveEvent(ctx, move)));
    const label = el('h4', { class: 'b2-list-group' }, `${MOVE_CHIPS[state].word} · ${rows.length}`);
    return rows.length > 0 ? [label, ...rows] : [label, asideRow('Nothing waiting.')];
  });
  return card({ title: `Moves · ${ctx.fy}`, flush: true }, list(groups));
}

/** From this year's outturn to next year's budget, once that is approved. */
function nextBridge(ctx: YearContext): HTMLElement | null {
  const { fy, next: report } = ctx;
  // `next` holds only the report; the version records and facts come from the context of the other
  // year. If that year is not approved or not to be had, there is no bridge.
  const year = report?.plan.status === 'approved' && otherYearOf(ctx, fy + 1);
  if (!year || !report) return null;

  const { proposed, time_zone, currency } = report.plan;
  const version = versionInForce(report.plan);
  // The approval is sought by the number of the version in force, not taken from the latest entry.
  // If none is found, the note on who approved it is dropped and the one on the outturn stays.
  const approval = versionsOf(year).find((each) => each.version === version)?.approved;
  const budget = `Budget ${fy + 1} approved v${version}`;
  const by = approval && [
    `${budget} by ${personName(ctx, approval.by) ?? ownerName(ctx)}`,
    dayTime(approval.at, time_zone),
  ];
  // The space belongs to the day, so that without a proposal the sentence reads "the projection of
  // the report" with no double gap.
  const day = proposed ? `${dayIn(proposed.at, time_zone)} ` : '';
  const next = { report, facts: year.facts };
  return bridgeTable(next, {
    why: whyWords(next),
    total: 'Total',
    title: (change) => `From the ${fy} outturn to ${budget} · ${change} · ${currency}`,
    notes: [
      ...(by ? [joinPresent([...by, howOf(year, version)], ', ')] : []),
      `The ${fy} outturn is the projection of the ${day}report; reserve, APA and ATM cash stay apart.`,
    ],
  });
}
