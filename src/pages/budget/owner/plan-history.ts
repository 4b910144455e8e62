/** What happened to the plan of a coming year, and the words for its versions. */
import { card } from '#pages/kit/card';
import { list, listRow } from '#pages/kit/list';
import { pointer } from '#shared/budget/words/screen-formats';
import { compareText, joinPresent } from '#shared/text';
import { dayTime } from '#shared/written-days';
import { approvalOf, approvedByYou, approverWords } from '../approval/stamp';
import type { YearContext } from '../frame/context';
import { wholeYear } from '../frame/plan-lines';
import { quoted, versionInForce } from '../words/approvals';
import { screenMoney2 } from '../words/money';
import { isMe, personName, proposerOf, readersOf } from '../words/people';
import type { Standing } from './words';

/**
 * Uses the version in force, so the history and the approval banner name the same one.
 */
export function versionWords({ report: { plan } }: YearContext): string {
  return pointer('approved_version', { version: versionInForce(plan), fiscal_year: plan.fiscal_year });
}

/**
 * The time comes first because the history compares and sorts events by it.
 */
type Event = [at: string, words: string];

function proposalEvents(ctx: YearContext): Event[] {
  // The whole year is read, so that a season chosen on screen does not shrink the proposed total.
  const { plan, totals } = wholeYear(ctx);
  const ccy = plan.currency;
  const proposals = ctx.facts?.proposals ?? [];
  // Without recorded proposals, the plan's own mark of its proposal gives a single event, or none
  // when it has no time.
  if (proposals.length === 0) {
    if (!plan.proposed?.at) return [];
    const waiting = plan.status === 'proposed' && 'waiting for you';
    const words = joinPresent([`Proposed by ${proposerOf(ctx)}`, screenMoney2(totals.budget_minor, ccy), waiting]);
    return [[plan.proposed.at, words]];
  }
  // The list is taken to run from the oldest: the first entry names the proposer, and later ones
  // read as proposed again, with the note that came along.
  return proposals.flatMap(({ at, by, by_label, note: said, total_minor, after_changes_asked: asked }, index) => {
    const who = by_label ?? personName(ctx, by) ?? 'the captain';
    const what = index === 0 ? `Proposed by ${who}` : 'Proposed again';
    const words = [what, index > 0 && quoted(said), screenMoney2(total_minor, ccy)];
    // A proposal that answers a request brings that request with it, as an event of its own at the
    // earlier time.
    const request: Event[] = asked ? [[asked.at, joinPresent(['You asked for changes', quoted(asked.note)])]] : [];
    return [...request, [at, joinPresent(words)] satisfies Event];
  });
}

/** What happened to the plan, the oldest first. */
export function historyOf(ctx: YearContext): Event[] {
  const { plan } = ctx.report;
  const { changes_asked: asked, currency: ccy } = plan;
  const events = proposalEvents(ctx);
  // A request already told through the proposal that answered it has the same time and is skipped.
  // One still unanswered is added here, with the people it went to.
  if (asked && !events.some(([at]) => at === asked.at)) {
    const readers = readersOf(ctx).map(({ name }) => name);
    const sent = readers.length > 0 && `sent to ${readers.join(' and ')}`;
    events.push([asked.at, joinPresent([`You asked for changes · “${asked.comment}”`, sent])]);
  }
  const set = ctx.detail?.plan.body.total_set;
  if (set) {
    // Takes the total of the first listed proposal made after the total was set, and the target
    // itself while there is none. The times are compared as text, which needs them in one ISO
    // form.
    const total = ctx.facts?.proposals?.find(({ at }) => at > set.at)?.total_minor ?? set.target_minor;
    const who = set.by_label ?? personName(ctx, set.by) ?? 'the captain';
    events.push([set.at, `Total set by ${who} · ${screenMoney2(total, ccy)}`]);
  }
  const approval = plan.status === 'approved' && approvalOf(ctx);
  if (approval) {
    // The fingerprint is cut to the first eight characters of the last proposal's hash, and left
    // out when that proposal has none.
    const sha = ctx.facts?.proposals?.at(-1)?.lines_sha;
    const fingerprint = sha && `Fingerprint ${sha.slice(0, 8)}`;
    const who = isMe(ctx, approval.by) ? approvedByYou(approval) : approverWords(ctx, approval);
    events.push([approval.at, joinPresent([who, versionWords(ctx), fingerprint])]);
  }
  // Events were gathered by source, so they are put in order of time here; the callers depend on
  // the oldest being first.
  return events.sort(([one], [other]) => compareText(one, other));
}

/**
 * Gives null when nothing has happened yet, so the page shows no empty card.
 */
export function historyCard(ctx: YearContext, standing: Standing): HTMLElement | null {
  const { fiscal_year, time_zone } = ctx.report.plan;
  const rows = historyOf(ctx).map(([at, words]) =>
    listRow({ title: words, subtitle: dayTime(at, time_zone), wrap: true }),
  );
  const titles = { proposed: `Versions · ${fiscal_year}`, approved: 'Versions', asked: 'What happened' };
  return rows.length > 0 ? card({ title: titles[standing], flush: true }, list(rows)) : null;
}
