/** The cards of the priced maintenance: the way from plan to forecast, the jobs behind it, and what comes next. */

import type { ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import type {
  Deferral,
  PricedJob,
  PricedLine,
  PricedMaintenance,
  PricedReserve,
} from '#shared/budget/service-reports/priced-maintenance';
import { VAT_WORDS } from '#shared/budget/words/states';
import { sumBy } from '#shared/collections';
import { capitalize, compareText, joinPresent, joinWords } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dateLong, dayLong } from '#shared/written-days';
import type { Viewer } from '../frame';
import { m0, m2, mx, note, s0, s2 } from '../words';
import {
  bookedNote,
  calJob,
  calLine,
  calWhen,
  capitalizedList,
  gen1Note,
  nextPlanWords,
  partsOrderNote,
  proposedWords,
  shortName,
  spanWords,
  transferWords,
} from './words';

/**
 * Only names the bridge card when there is neither a line nor a head the reader asked for.
 */
const ROUTINE_HEAD = 'P09';
/**
 * Holds just the states worded differently from their own key. outsideCard prints another state as
 * it is, and gives a state without an entry in the tone table the 'mute' tone.
 */
const OUTSIDE_STATE: Partial<Record<string, string>> = { awaiting: 'waiting for approval' };
const OUTSIDE_TONE: Partial<Record<string, string>> = { paid: 'good', awaiting: 'warn' };

/**
 * An approved plan shows the version that was approved, even when a later one exists:
 * approved_version 2 with version 3 gives "Approved v2". Another status shows the current version,
 * such as "Draft v3". Without a status the result is empty, which joinPresent drops from the tile.
 */
export function versionWords(plan: Omit<PricedMaintenance['plan'], 'dept' | 'heads'>): string {
  const { status, version, approved_version } = plan;
  if (!status) return '';
  return status === 'approved' ? `Approved v${approved_version ?? version}` : `${capitalize(status)} v${version}`;
}

/**
 * The order of the tests matters. Readers who don't keep the jobs leave first, then the captain,
 * who would otherwise be told of "you and the captain". After that a missing captain means the
 * reader keeps the jobs alone, and the last sentence is for a keeper who has a captain beside
 * them.
 */
function keeperWords({ name, role, keepsJobs, captain }: Viewer): string {
  if (!keepsJobs)
    return `${joinPresent([name, role], ', ')}: you read it here; jobs and estimates are kept by the chief engineer and the captain.`;
  if (role === 'captain')
    return 'jobs and estimates are kept by you and the chief engineer in The yacht › Maintenance.';
  if (!captain) return 'jobs and estimates are kept by you in The yacht › Maintenance.';
  return 'jobs and estimates are kept by you and the captain in The yacht › Maintenance; the budget itself is the captain’s and the manager’s.';
}

/**
 * Basis points are hundredths of a percent, so 1250 gives "12.5%" and 1234 is rounded to "12.3%".
 */
function percent(bp: number): string {
  return `${(bp / 100).toFixed(1)}%`;
}

/** Why the forecast differs from the plan: jobs put off, jobs that ran over, and jobs that nobody planned. */
function headlineText({ line, bridge, deferrals, jobs, currency }: PricedMaintenance): string | undefined {
  const sentences: string[] = [];
  // Only the first deferral is told in the headline; deferralsCard lists them all. Without a line
  // there is no name to say it of, so the sentence is left out.
  const [deferral] = deferrals;
  if (line && deferral) {
    const moved = `${m0(deferral.estimate_minor, currency)} ${deferral.name.toLowerCase()} moved to ${deferral.to ?? 'later'}`;
    sentences.push(`${line.name} stays at ${m0(bridge.forecast_minor, currency)} because the ${moved}.`);
  }
  // Overruns and added jobs are looked for among finished jobs only, since the others have no
  // final figure to compare.
  const done = jobs.filter(({ status }) => status === 'done');
  // flatMap filters and words in one pass: an empty array drops the job. A job counts when it was
  // in the plan and cost more than estimated, and none does when the bridge itself reports no
  // overruns, so the text can't contradict the bars.
  const overruns = done.flatMap(({ in_plan, difference_minor, name }) =>
    bridge.overruns_minor && in_plan && difference_minor && difference_minor > 0
      ? `the ${shortName(name)} (${s0(difference_minor, currency)})`
      : [],
  );
  // Jobs outside the plan are told by their whole cost, as there is no planned figure to set it
  // against. They are kept out of `overruns` by `in_plan`, so no job is told twice.
  const added = done
    .filter(({ in_plan }) => !in_plan)
    .map(({ name, actual_minor, done: end }) => {
      const facts = [m0(actual_minor ?? 0, currency), end && `done ${dayLong(end.on)}`];
      return `the ${name} (${joinPresent(facts, ', ')}) was not in the plan`;
    });
  // With both kinds, one sentence joins them: "The haul-out (…) ran over, and the … was not in the
  // plan." With overruns alone, the empty `added` text drops out together with the ", and ". With
  // added jobs alone, capitalizedList starts the sentence.
  if (overruns.length > 0)
    sentences.push(`${joinPresent([`${capitalize(joinWords(overruns))} ran over`, added.join(', ')], ', and ')}.`);
  else if (added.length > 0) sentences.push(`${capitalizedList(added)}.`);
  // No sentences give undefined instead of '', so the banner has its title only.
  return sentences.join(' ') || undefined;
}

/**
 * The title is the service's own verdict, and without one there is no banner. The tone turns to a
 * warning when the plan is met only because work was put off, or when the same work costs more
 * than planned.
 */
function headline(priced: PricedMaintenance): ScreenBlock[] {
  const { words, on_plan_by_deferral, like_for_like_minor } = priced.bridge;
  if (!words) return [];
  const tone = on_plan_by_deferral || like_for_like_minor > 0 ? 'warn' : 'good';
  return [{ k: 'banner', tone, title: words, text: headlineText(priced) }];
}

/** For a reader who sees one department's lines: what these are, and the way from one to the next. */
function departmentBlocks({ plan: { dept, heads } }: PricedMaintenance, shown: string | null): ScreenBlock[] {
  // With fewer than two heads there is nothing to switch between.
  if (!dept || heads.length < 2) return [];
  // toSorted copies, so `heads` keeps its order for the buttons below. Their `line:` acts are
  // taken apart in pricedInto, which reads the figures again for that head.
  const lines = joinPresent(heads.toSorted(compareText));
  const apart = 'the other departments’ jobs and the reserve are not in this view.';
  return [
    note(`${capitalize(dept)} · the department’s maintenance lines ${lines}; ${apart}`),
    { k: 'acts', acts: heads.map((head) => ({ id: `line:${head}`, label: head, primary: head === shown })) },
  ];
}

/**
 * Called only when there is a line. A like-for-like difference of exactly zero counts as good. The
 * paid tile shows committed and left to the cent, while the large figures are in whole units.
 */
function lineTiles(line: PricedLine, { bridge, plan, currency: ccy }: PricedMaintenance): ScreenBlock {
  const { like_for_like_minor: difference, like_for_like_bp } = bridge;
  const tiles = [
    {
      label: `${line.name} · plan`,
      value: m0(line.budget_minor, ccy),
      sub: joinPresent([line.head, versionWords(plan)]),
    },
    {
      label: 'Forecast',
      value: m0(bridge.forecast_minor, ccy),
      sub: 'plan + overruns + added − deferred',
      tone: 'wine',
    },
    {
      label: 'Like for like',
      value: s0(difference, ccy),
      sub: `${percent(like_for_like_bp)} · the same work against the plan`,
      tone: difference > 0 ? 'warn' : 'good',
    },
    {
      label: 'Paid',
      value: m0(line.paid_minor, ccy),
      sub: `committed ${m2(line.committed_minor, ccy)} · ${m2(line.left_minor, ccy)} left`,
    },
  ];
  return { k: 'tiles', tiles };
}

/**
 * Drawn even without a line: the plan bar is then zero and the title uses the head that was asked
 * for.
 */
function bridgeCard({ bridge, line, currency: ccy }: PricedMaintenance, asked: string | null): ScreenBlock {
  const { like_for_like_minor, like_for_like_bp, on_plan_by_deferral, equation } = bridge;
  // Worded each time but shown only if the plan is met by deferral. The amount goes without a plus
  // sign because "more than planned" already gives the direction.
  const more = `${m0(like_for_like_minor, ccy)} (${percent(like_for_like_bp)}) more than planned`;
  const hidden = ` A deferral never hides an overrun: like for like the work costs ${more}.`;
  // Underruns have no bar of their own and are taken off the overruns; the deferred sum is negated
  // so its bar goes down. Plan 100,000, overruns 12,000, underruns 2,000, added 5,000 and deferred
  // 15,000 give steps of +10,000, +5,000 and −15,000. The forecast bar is the service's figure and
  // isn't added up here, so a new kind of step needs its own bar for the bridge to meet it.
  const bars = [
    { label: 'Plan', minor: line?.budget_minor ?? 0, kind: 'total' },
    { label: 'Overruns', minor: bridge.overruns_minor - bridge.underruns_minor, kind: 'up' },
    { label: 'Added', minor: bridge.added_minor, kind: 'up' },
    { label: 'Deferred', minor: -bridge.deferred_minor, kind: 'down' },
    { label: 'Forecast', minor: bridge.forecast_minor, kind: 'total' },
  ] as const;
  return {
    k: 'card',
    title: `The variance bridge · ${line?.head ?? asked ?? ROUTINE_HEAD} · ${ccy}`,
    body: [{ k: 'bridge', bars, ccy }, note(`${equation}.${on_plan_by_deferral ? hidden : ''}`)],
  };
}

/**
 * A job put off without a target year reads "later" and gets no chip. The remarks made when the
 * deferral was proposed follow as notes under the table of rows.
 */
function deferralsCard(deferrals: readonly Deferral[], ccy: string, { captain }: Viewer): ScreenBlock {
  const rows = deferrals.map((deferral) => {
    const { name, estimate_minor, from, to, head } = deferral;
    return {
      title: `${name} · ${m0(estimate_minor, ccy)}`,
      sub: joinPresent([`deferred from ${from} to ${to ?? 'later'}`, head, nextPlanWords(deferral)]),
      chip: to ? { text: to, tone: 'mute' } : undefined,
    };
  });
  // proposedWords gives null for a deferral without a remark, and `?? []` makes flatMap drop it,
  // so `note` gets only real text.
  const said = deferrals.flatMap((deferral) => proposedWords(deferral, captain) ?? []);
  const body: ScreenBlock[] =
    rows.length > 0 ? [{ k: 'rows', rows }, ...said.map(note)] : [note('No job moved to another year.')];
  return { k: 'card', title: `Deferrals · ${deferrals.length}`, body };
}

/**
 * Amounts set aside are transfers and not spending, which is why they have a card apart from the
 * bridge. A null balance means it is not known and shows "—", while a balance of zero is printed
 * as an amount.
 */
function reserveCard(reserve: PricedReserve, ccy: string, year: number): ScreenBlock {
  const { next_transfer, next_call, still_to_move_minor, spent_minor } = reserve;
  const rows = [
    {
      k: 'Refit & survey reserve · this year',
      sub: 'set aside, a transfer, not spend',
      v: m0(reserve.target_annual_minor, ccy),
    },
    { k: 'Moved this year', sub: `${m0(still_to_move_minor, ccy)} still to move`, v: m0(reserve.moved_minor, ccy) },
    {
      k: 'Balance in the reserve account',
      sub: `${spent_minor ? m0(spent_minor, ccy) : 'nothing'} spent from it in ${year}`,
      v: reserve.balance_minor === null ? '—' : m0(reserve.balance_minor, ccy),
    },
  ];
  // Shared by two rows of which at most one is added. A dated transfer wins; without one the
  // monthly amount shows, but only while something is still to be moved this year. When the year's
  // target is met and nothing is dated, the row is absent.
  const k = 'Next transfer to the reserve';
  if (next_transfer) rows.push({ k, sub: transferWords(next_transfer), v: m0(next_transfer.minor, ccy) });
  else if (still_to_move_minor > 0) rows.push({ k, sub: 'monthly', v: m0(reserve.monthly_minor, ccy) });
  if (next_call) {
    const { what, from, to, estimate_minor } = next_call;
    const sub = joinPresent([what, spanWords(from, to), 'estimate']);
    rows.push({ k: 'Next reserve call', sub, v: m0(estimate_minor, ccy) });
  }
  return { k: 'card', title: 'The reserve', body: [{ k: 'kv', rows }] };
}

/**
 * The cells follow the order of `head` in jobsCard, whose `num` marks columns by position, so a
 * cell added or moved here has to be matched there.
 */
function jobRow(job: PricedJob, ccy: string) {
  const { group_label, name, done, state_words, status, in_plan, estimate, actual_minor, difference_minor } = job;
  const isDeferred = status === 'deferred';
  // A job that was not in the plan warns even when it cost less than its estimate. A null
  // difference counts as zero, which is good for a planned job.
  const isOver = !in_plan || (difference_minor ?? 0) > 0;
  const unlessDeferred = isOver ? 'warn' : 'good';
  // "added" comes before "this year" in the last cell, so a deferred job that wasn't in the plan
  // is marked as added.
  const moved = !in_plan && 'added';
  return {
    cells: [
      { text: group_label },
      { text: name },
      { text: done ? dateLong(done.on) : '—' },
      { chip: { text: state_words || status, tone: isDeferred ? 'mute' : unlessDeferred } },
      { text: in_plan ? m2(estimate.original_minor, ccy) : '—', strong: true },
      { text: m2(actual_minor, ccy), strong: true },
      { text: joinPresent([s2(difference_minor ?? 0, ccy), moved || (isDeferred && 'this year')], ' ') },
    ],
  };
}

function jobsCard({ jobs, currency }: PricedMaintenance): ScreenBlock {
  // Jobs in other states are left out because they don't change the forecast; the note under the
  // table tells the reader so.
  const rows = jobs.filter(({ status }) => isOneOf(status, ['done', 'deferred'])).map((job) => jobRow(job, currency));
  const head = ['System', 'Job', 'Done', 'State', 'Estimate', 'Actual', 'Difference'];
  const kept =
    'The jobs that move the bridge; every other job runs at its estimate. Quotes, the yard invoice and variation orders stay with each job in';
  const links = [{ text: 'The yacht › Maintenance', act: 'yacht-maint' }];
  // `num` counts from zero: 4, 5 and 6 are Estimate, Actual and Difference.
  const body: ScreenBlock[] = [
    { k: 'table', head, num: [4, 5, 6], rows },
    { k: 'note', text: kept, links },
  ];
  return { k: 'card', title: 'Every job · estimate, actual, difference', wide: true, body };
}

function calendarCard(priced: PricedMaintenance): ScreenBlock {
  const { calendar, currency, fiscal_year } = priced;
  const rows = calendar.map(({ label, next }) => {
    // A system without a next job keeps its row, with five cells to match the head. bookedNote
    // names the same systems under the table.
    if (!next) return { cells: [label, '—', 'no priced job dated yet', '—', '—'].map((text) => ({ text })) };
    const { booked, on, price_minor, estimate, from_reserve } = next;
    // The price is marked as an estimate when it is built from items or will come out of the
    // reserve.
    const sub = estimate.items.length > 0 || from_reserve ? 'estimate' : undefined;
    // A booked or dated job shows its price to the cent; one that is neither shows it in whole
    // units.
    return {
      cells: [
        { text: label },
        { text: calJob(next) },
        { text: calWhen(next) },
        { text: (booked || on ? m2 : m0)(price_minor, currency), strong: true, sub },
        { text: calLine(next, fiscal_year) },
      ],
    };
  });
  const head = ['System', 'Next job', 'When', 'Price', 'Line'];
  // The first two return an empty array when they have nothing to say, hence the spread;
  // bookedNote returns a single block in each case.
  const notes = [...gen1Note(calendar, currency), ...partsOrderNote(priced), bookedNote(priced)];
  return { k: 'card', title: 'Calendar by system', wide: true, body: [{ k: 'table', head, num: [3], rows }, ...notes] };
}

function outsideCard({ outside_jobs: items, currency }: PricedMaintenance): ScreenBlock[] {
  if (items.length === 0) return [];
  // Sorted on a copy, so the answer's own list keeps its order. The days are compared as text,
  // before they are worded; sorting worded dates would order them by weekday or day number.
  const rows = items
    .toSorted((one, other) => compareText(one.on, other.on))
    .map(({ on, what, head, line_name, state, amount_minor }) => ({
      cells: [
        { text: dateLong(on) },
        { text: what },
        { text: `${head} ${line_name}` },
        { chip: { text: OUTSIDE_STATE[state] ?? state, tone: OUTSIDE_TONE[state] ?? 'mute' } },
        { text: mx(amount_minor, currency), strong: true },
      ],
    }));
  // Minor units are summed first and worded once, so no rounding slips into the total.
  const total = mx(
    sumBy(items, ({ amount_minor }) => amount_minor),
    currency,
  );
  // The three empty cells keep the total under the Amount column.
  const foot = [{ text: 'Total' }, {}, {}, {}, { text: total, strong: true }];
  const words = 'The money on these lines that no job carries: fees and contracts, as the line’s movements list them.';
  const head = ['Day', 'What', 'Line', 'State', 'Amount'];
  const body: ScreenBlock[] = [{ k: 'table', head, num: [4], rows, foot }, note(words)];
  return [{ k: 'card', title: `Not in a job · ${items.length}`, wide: true, body }];
}

/** `asked` is the head that the reader chose; null for the one that the service shows first. */
export function pricedScreen(priced: PricedMaintenance, viewer: Viewer, asked: string | null): ScreenRecord {
  const { line, plan, currency, fiscal_year, reserve } = priced;
  // A reader whose role is null is treated like the manager, owner and captain, for whom the path
  // starts at Budget. Other roles get "The yacht" in front.
  const isAtHome = viewer.role === null || isOneOf(viewer.role, ['manager', 'owner', 'captain']);
  // Built on each call but shown only when a head was asked for and no line came back, so the
  // title can't read "null has no line".
  const missing: ScreenBlock = {
    k: 'banner',
    tone: 'mute',
    title: `${asked} has no line in the ${fiscal_year} plan`,
    text: 'Nothing is planned or spent on it this year; its jobs, if any, show in The yacht › Maintenance.',
  };
  // A plan without a reserve leaves the right column empty rather than dropping it, so the bridge
  // keeps its width.
  const left = [bridgeCard(priced, asked), deferralsCard(priced.deferrals, currency, viewer)];
  const right = reserve ? [reserveCard(reserve, currency, fiscal_year)] : [];
  const source = `The priced view of the jobs in The yacht › Maintenance · ${VAT_WORDS}`;
  return {
    title: 'Maintenance',
    crumbs: [...(isAtHome ? [] : ['The yacht']), 'Budget', 'Maintenance'],
    chips: [{ text: versionWords(plan), tone: 'good' }, { text: 'Phase 3 · comes with The yacht › Maintenance' }],
    blocks: [
      ...headline(priced),
      note(joinPresent([source, keeperWords(viewer)])),
      ...departmentBlocks(priced, line?.head ?? asked),
      ...(!line && asked ? [missing] : []),
      ...(line ? [lineTiles(line, priced)] : []),
      { k: 'cols', widths: '1fr 1.1fr', cols: [left, right] },
      jobsCard(priced),
      calendarCard(priced),
      ...outsideCard(priced),
    ],
  };
}
