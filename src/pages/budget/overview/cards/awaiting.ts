/** Bills that wait for approval. Their money is not committed, so it is shown apart. */
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { getModule } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { isPartOn } from '#pages/navigation/tab-switches';
import { bareBill } from '#shared/provisioning/ids';
import { joinPresent } from '#shared/text';
import { isUuid } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { HOME_ZONE } from '#shared/zones';
import { type BudgetContext, type DayRow, isViewOnly, type YearContext } from '../../frame/context';
import { keptRead, seriesOf, whenRead } from '../../frame/kept-reads';
import { lwBillFacts } from '../../owner/bill-facts';
import { pagedList } from '../../parts/show-more';
import { screenMoney2 } from '../../words/money';
import { channelWord } from '../../words/sentences';

/**
 * The link is built in every case, and whether To Pay can be opened is checked on the click, so a
 * change of the switches after drawing still counts.
 */
function toPayLink(ctx: BudgetContext, day: DayRow, label: string): HTMLElement {
  return linkButton(label, () => {
    // Returns before the sheet is touched: a reader who cannot go to To Pay gets the toast and
    // keeps what was open.
    if (!getModule('topay') || !isPartOn('toPay', ctx.mcId)) return toast('To Pay opens in the Thistlecomb');
    // A sheet is closed before the move, so that it does not stay open over another module.
    if (ctx.s.kind === 'sheet') ctx.s.close();
    navigate({ mcId: ctx.mcId, module: 'topay', params: { bill: bareBill(day.target) } });
  });
}

/**
 * The layout that the card's entries and the single row share: words on one side, figures aligned
 * to the end on the other.
 */
function twoSides(words: Content, figures: Content): HTMLElement {
  return el('div', { class: 'b2-awaiting' }, stack({ gap: 1 }, words), stack({ gap: 1, align: 'end' }, figures));
}

/**
 * The report's total decides whether there is a card, so with nothing waiting no day rows are
 * asked for at all.
 */
export function awaitingCard(ctx: YearContext): HTMLElement | null {
  if (ctx.report.totals.awaiting_approval_minor === 0) return null;
  const entry = (day: DayRow) =>
    twoSides(
      [
        strong(`${day.what} · ${screenMoney2(day.awaiting_minor, ctx.ccy())}`),
        muted(`dated ${dayLong(day.on)} · to review in To Pay · not committed, never in Projected`),
      ],
      toPayLink(ctx, day, 'Review it in To Pay'),
    );
  const body = el('div');
  // Asks for `days`, since the waiting amounts are listed from the day rows. Rows without a
  // waiting amount are dropped, and an answer without day rows gives an empty list.
  whenRead(ctx, body, seriesOf(ctx, { by: 'total', unit: 'month', days: true }), ({ days }) =>
    fill(body, pagedList(days?.filter((day) => day.awaiting_minor > 0) ?? [], entry)),
  );
  return card({ title: 'Awaiting approval · apart' }, body);
}

/**
 * Takes the bare id, while `checkOf` below sends the day's target as it stands.
 */
const billOf = keptRead(({ mcId }, id: string) => bridge.billGet(mcId, id));

/**
 * Asks how the bill sits in the budget, using only what the day row holds. The payee is the part
 * of `what` before the first separator: "Harbour Fuel · 1042" gives "Harbour Fuel". A row without
 * a state is sent as to_review.
 */
const checkOf = keptRead(({ mcId, ccy }, day: DayRow) =>
  bridge.budget2BillBudget(mcId, {
    id: day.target,
    amountMinor: day.awaiting_minor,
    currency: ccy(),
    date: day.on,
    payee: day.what.split(' · ')[0],
    line: day.line,
    state: day.state ?? 'to_review',
  }),
);

/** One waiting bill. Its words grow as the bill and its budget check are read; `full` is the form of a day's page. */
export function awaitingRow(ctx: YearContext, day: DayRow, full = false): HTMLElement {
  // Can be undefined when the report has no such line. The effect then starts empty and the budget
  // check below is not asked for.
  const line = ctx.report.lines.find(({ qzid }) => qzid === day.line);
  const zone = ctx.report.plan.time_zone ?? HOME_ZONE;
  const [name, words] = [strong(day.what), muted()];
  // The state that both reads share. Each one changes its own field and has the whole sentence
  // written again, so they may answer in either order and neither wipes out the other's words.
  const known = { arrival: '', effect: line?.name };
  const write = () => {
    words.textContent = joinPresent([`dated ${dayLong(day.on)}`, known.arrival, 'to review in To Pay', known.effect]);
  };
  // An answer that is not ok leaves the row as first written.
  const learnBill = async () => {
    const answer = await billOf(ctx, bareBill(day.target));
    if (!answer.ok) return;
    const { money, channel, createdAt: at } = answer.bill;
    // The number is added to the name only if `what` does not hold it already. It is appended here
    // and not in `write`, which runs several times and would repeat it.
    if (money.invoiceNumber && !day.what.includes(money.invoiceNumber)) name.append(` · ${money.invoiceNumber}`);
    if (at) known.arrival = `arrived by ${channelWord(channel)} ${dayTime(at, zone)}`;
    write();
  };
  // The check's own words take the place of the line's name; without them the name stays.
  const learnCheck = async () => {
    known.effect = (await checkOf(ctx, day))?.check?.words ?? known.effect;
    write();
  };
  // Fills the row before any read is started, so it is readable at once.
  write();
  // The two branches must stay apart: the facts replace the content of `words`, and a later
  // `write` from a bill or check would overwrite them. In the other branch the bill is read only
  // for a UUID and the check only for a known line, and `allSettled` keeps a rejected read from
  // surfacing.
  if (isViewOnly(ctx)) {
    void lwBillFacts(ctx, day, line ?? null).then((facts) => facts && words.replaceChildren(facts));
  } else {
    // The row says enough without either answer.
    void Promise.allSettled([isUuid(bareBill(day.target)) && learnBill(), line && learnCheck()]);
  }

  // Returned while the reads may still be running; they go on changing the same `name` and `words`
  // nodes in place.
  return twoSides(
    [
      name,
      words,
      full && muted('Waiting for approval, it is not committed: it stays apart and is never in Projected.'),
    ],
    [
      strong(screenMoney2(day.awaiting_minor, ctx.ccy())),
      row({}, chip(full ? 'To review' : 'Awaiting approval', 'warn'), !full && muted('Not in Projected')),
      toPayLink(ctx, day, 'Open in To Pay'),
    ],
  );
}
