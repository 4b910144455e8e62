/** Receives a delivery: what came of each line, where it was put, and what that does to the money. */
import './receiving.css';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { muted } from '#pages/kit/text';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { isPaidInCash } from '#shared/provisioning/order/budget-money';
import { hasPriceToConfirm } from '#shared/provisioning/order/rules';
import type { Difference } from '#shared/provisioning/receiving';
import type { OrderLine } from '#shared/provisioning/records';
import { joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { liveTable } from '../kit/live-table';
import { checkLine } from '../kit/marks';
import { unreadAllergiesNote } from '../order/line-words';
import { shortNote } from '../orders/words';
import { zonedIso } from '../words/time';
import { type LineRow, lineRow } from './line-row';
import {
  billWords,
  committedBefore,
  countWords,
  isPaidFor,
  moneyOf,
  openLines,
  receiptWords,
  receivedWords,
} from './model';
import { deliveryPhotos } from './photos';

/** The places that the goods may go to. Parts go anywhere. */
async function placeSelect(mcId: number, { dept, kind }: OrderDetail['answer']['order']): Promise<HTMLSelectElement> {
  // If the places cannot be loaded, the form still opens, with "Not put away yet" as the only
  // choice.
  const { places } = await bridge.provPlaces(mcId).catch(() => ({ places: [] }));
  // A place without a department takes goods for any of them.
  const fitting = places.filter((place) => !place.dept || place.dept === dept || kind === 'parts');
  const choices = fitting.map(({ location: value, name: label }) => ({ value, label }));
  // The empty value is sent as null when the form is submitted.
  return select([{ value: '', label: 'Not put away yet' }, ...choices]);
}

/** By item, why its serial numbers are kept. */
async function keptItems(mcId: number, { kind, lines }: OrderDetail['answer']['order']): Promise<Map<string, string>> {
  // Without parts or a line tied to an item, no serial number can be called for, so the request is
  // spared.
  if (kind !== 'parts' && !lines.some(({ item }) => item)) return new Map();
  // After a failed request no item counts as kept, and the rows then show no serial number field.
  const { items } = await bridge.provItems(mcId, {}).catch(() => ({ items: [] }));
  const kept = items.filter(({ critical, high_value }) => critical || high_value);
  // An item that is both critical and of high value is called a critical spare.
  return new Map(kept.map(({ item, critical }) => [item, critical ? 'Critical spare' : 'High value']));
}

function subtitle({ answer: { order, supplier } }: OrderDetail, ctx: ProvContext): string {
  // The line count and the sum are those of the whole order, also when part of it came earlier and
  // the table lists fewer lines.
  return joinPresent([
    supplier?.name,
    order.deliver?.place === 'tender' && 'by tender',
    plural(order.lines.length, 'line'),
    `ordered ${money2(order.est_minor, order.currency)}`,
    dayTime(nowIso(), ctx.tz()),
    ctx.st.me_name ?? 'you',
  ]);
}

/** With its serial number, if it has one. A line without either came as ordered and need not be sent. */
function sentLine(line: OrderLine, row: LineRow): Difference | null {
  // A differing line is sent with or without a serial number. One that came as ordered is sent
  // only to carry its serial number, as "ok" with the full open quantity: a line of 2000
  // thousandths goes out as received_milli 2000.
  const difference = row.difference();
  const serial = row.serial();
  if (!serial) return difference;
  return { ...(difference ?? { n: line.n, outcome: 'ok', received_milli: line.qty_milli }), serials: [serial] };
}

const isToFollow = ({ outcome }: Difference) => outcome === 'to_follow';

/** What is said below the lines, and over them, of what came and what that does to the money. */
function outcomeWords(answer: OrderDetail['answer'], open: readonly OrderLine[]) {
  const { order, supplier } = answer;
  const { currency, funding } = order;
  const countLine = muted();
  // These elements are made once and placed in the table and the sheet by openReceiving. After
  // that, show only replaces their text, so they must not be recreated.
  const rest = { words: el('span'), state: el('span'), amount: el('span') };
  const money = { title: el('span'), text: el('span') };
  const all = open.length === 1 ? 'The line' : `All ${open.length} lines`;

  function show(marked: readonly Difference[]): void {
    // Lines are matched by their number n, as a difference carries no other link to its line.
    const asOrdered = open.filter((line) => !marked.some(({ n }) => n === line.n));
    // The state and the sum of the remaining lines appear only when some lines differ and some do
    // not. With five open lines and two marked, the row reads "3 lines as ordered" with the sum of
    // those three. With none marked, it speaks of all five and shows no sum.
    const isSome = marked.length > 0 && asOrdered.length > 0;
    const asOrderedMinor = sumBy(asOrdered, ({ est_minor }) => est_minor);
    countLine.textContent = countWords(marked.length, open.length);
    rest.words.textContent =
      marked.length > 0
        ? `${plural(asOrdered.length, 'line')} as ordered`
        : `${all} as ordered · nothing short, no credit`;
    rest.state.textContent = isSome ? 'As ordered' : '';
    rest.amount.textContent = isSome ? money2(asOrderedMinor, currency) : '';
    // Reckoned from all the differences together, on top of the receipts that the order already
    // has.
    const figures = moneyOf(answer, marked);
    const { credit_request_minor: credit_minor, committed_after_minor } = figures;
    money.title.textContent = receiptWords({ credit_minor, committed_after_minor }, committedBefore(answer), currency);
    money.text.textContent = billWords(figures, {
      supplier: supplier?.name ?? 'the supplier',
      currency,
      funding,
      isToFollow: marked.some(isToFollow),
      isPriceOpen: hasPriceToConfirm(order),
      isPaid: isPaidFor(answer),
      isCash: isPaidInCash(order),
      isBilledInPart: Boolean(answer.billed_in_part),
    });
  }
  return { countLine, rest, money: banner(money), show };
}

/** Reads the order anew: more of it may have been received since its page was drawn. */
export async function openReceiving(ctx: ProvContext, id: string): Promise<void> {
  const { mcId } = ctx;
  const page = await bridge.provOrder(mcId, id);
  // An order that is gone, or that has nothing left to receive, has no form to show, so the page
  // behind is drawn again instead.
  if (!page) return ctx.reload();
  const { answer } = page;
  const open = openLines(answer);
  if (open.length === 0) return ctx.reload();
  const { order, check } = answer;
  // Both requests run at once. Each handles its own failure, so neither keeps the form from
  // opening.
  const [place, kept] = await Promise.all([placeSelect(mcId, order), keptItems(mcId, order)]);
  // The list of open lines is not empty here, which matters because every() is true of an empty
  // list. Outside that funding, one line without allergens is enough to show the credit column
  // instead.
  const showsAllergens = order.funding === 'apa' || open.every(({ allergens }) => allergens?.length);
  const unread = showsAllergens && unreadAllergiesNote(page);

  const photos = deliveryPhotos(mcId, order.qzid);
  const outcome = outcomeWords(answer, open);
  const { rest } = outcome;
  const day = textInput({ type: 'date' });
  const time = textInput({ type: 'time' });
  const toFollow = fieldGrid(2, field('The rest to follow · day', day), field('Time', time));
  const heads = [
    { title: '#' },
    { title: 'Line' },
    { title: 'Ordered' },
    { title: 'Received' },
    { title: 'What happened' },
    { title: showsAllergens ? 'Allergens' : 'Credit', numeric: !showsAllergens },
  ];
  const table = liveTable('The delivery', heads, ['', rest.words, '', '', rest.state, rest.amount]);
  // The rows get recount before the list exists. That works because lineRow calls it only from its
  // field events, by which time the list is filled.
  const rows = open.map((line) => {
    const why = (line.item && kept.get(line.item)) || null;
    return { line, row: lineRow({ line, answer, kept: why, showsAllergens }, recount) };
  });
  table.body.append(...rows.map(({ row }) => table.rowOf(...row.cells)));

  // Read from the fields on each call and never stored, so the table, the money and what is sent
  // rest on what is typed at that moment.
  function differences(): Difference[] {
    return rows.flatMap(({ row }) => row.difference() ?? []);
  }

  function recount(): void {
    const marked = differences();
    // Whether this is hidden also decides in followUp whether a date is sent.
    toFollow.hidden = !marked.some(isToFollow);
    outcome.show(marked);
  }

  function followUp(): string | null {
    // A day typed earlier stays in its field when no line is to follow any more, but is then not
    // sent. A day without a time means 08:00 in the zone of the context.
    return !toFollow.hidden && day.value ? zonedIso(day.value, time.value || '08:00', ctx.tz()) : null;
  }

  // Fills the words and sums for the untouched form, and hides the date fields. It has to come
  // after the rows are built.
  recount();
  p6Sheet({
    eyebrow: 'Receive the delivery',
    title: `Receiving · ${order.number || 'the order'}`,
    sub: subtitle(page, ctx),
    width: 900,
    fields: [
      fieldGrid(2, field('Received into', place), field('Delivery note', photos.element)),
      unread && banner({ tone: 'warn', text: unread }),
      outcome.countLine,
      el('div', { class: 'p6-delivery' }, table.element),
      toFollow,
      outcome.money,
      check && checkLine(check.label, check.level, shortNote(check)),
    ],
    primary: 'Finish receiving',
    async submit() {
      // The first line that cannot be read stops the form before it waits for photos or sends
      // anything. The text returned is the reason, and null means that the delivery was received.
      const unread = rows.map(({ row }) => row.why()).find(isPresent);
      if (unread) return unread;
      // This may hold more lines than differences() does, because of those sent only for their
      // serial number.
      const sent = rows.flatMap(({ line, row }) => sentLine(line, row) ?? []);
      // Waiting for the photos first lets uploads still under way be listed with the delivery. The
      // last two values describe the order as it was when this form read it: how many receipts it
      // had, and its fingerprint.
      const options = {
        photos: await photos.documents(),
        location: place.value || null,
        to_follow_at: followUp(),
        known: answer.receipts.length,
        seen: answer.fingerprint,
      };
      const received = await bridge.provReceive(mcId, order.qzid, sent, options);
      if (!received.ok) return received.error;
      // Counts the differences and not the lines sent, so a line with just a serial number is not
      // reported as differing.
      void done(ctx, receivedWords(received, differences().length, order.currency, isPaidFor(answer)));
      return null;
    },
  });
}
