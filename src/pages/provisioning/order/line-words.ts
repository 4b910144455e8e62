/** What the lines of an order say: their table, the sentences under it, and how an approver turns the order down. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { firstName } from '#pages/budget/words/people';
import { type BudgetRules, DEFAULT_RULES, rulesOf, supplierEdit } from '#shared/budget/rules/approvals';
import { dec, pct } from '#shared/budget/words/formats';
import { getOrCreate } from '#shared/collections';
import { approvedMinor } from '#shared/provisioning/order/approval';
import { UNSUBMITTED } from '#shared/provisioning/order/states';
import type { OrderLine } from '#shared/provisioning/records';
import { concerns } from '#shared/provisioning/vocabulary';
import { joinPresent, plural } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { qtyWords } from '../words/amounts';
import { jobOf } from '../words/order';
import { nameOf } from '../words/people';
import { allergenTag, allergenText } from '../words/preferences';
import { differing, isOfWine, limit, sum } from './words/context';

interface AllergenChip {
  tag: string;
  /** With the guests who must not have it. */
  text: string;
  /**
   * True when at least one guest's allergy concerns this allergen; the card colours the chip by
   * it.
   */
  guest: boolean;
  severe: boolean;
}

export interface LineRow {
  line: OrderLine;
  qty: string;
  price: string;
  amount: string;
  /**
   * Follows the price_to_confirm flag alone. A line that merely lacks a price also reads “price to
   * confirm”, yet this stays false for it.
   */
  to_confirm: boolean;
  allergens: AllergenChip[];
}

/**
 * Taken from the answer's own type, so the flags follow the shape that the order's read returns.
 */
type GuestFlag = OrderDetail['answer']['allergens'][number]['guests'][number];

function guestName({ guest }: GuestFlag): string {
  // The pattern spans the whole name: “THE OWNER” becomes “the owner”, and a longer name that only
  // contains those words is left as written.
  return /^the owner$/i.test(guest) ? 'the owner' : guest;
}

function allergenChips({ answer }: OrderDetail, { n, allergens = [] }: OrderLine): AllergenChip[] {
  // Guests are found by line number. A line with no entry still shows its allergens, just without
  // names.
  const flags = answer.allergens.find((line) => line.n === n)?.guests ?? [];
  return allergens.map((allergen) => {
    const tag = allergenTag(allergen);
    // Compared through concerns and not by equality, because a guest's allergen and a line's may
    // differ and still belong together, as crustaceans and molluscs do.
    const guests = flags.filter((flag) => concerns(flag.allergen, allergen));
    // A comma sets off the severity and a semicolon parts the guests, as in “the owner, severe; Dr
    // Okafor”. A null severity drops out with its comma.
    const named = guests.map((flag) => joinPresent([guestName(flag), flag.severity], ', ')).join('; ');
    return {
      tag,
      text: joinPresent([tag, named]),
      guest: guests.length > 0,
      severe: guests.some(({ severity }) => severity === 'severe'),
    };
  });
}

/** Of a line whose price is to be confirmed. */
function countedWords({ est_minor }: OrderLine): string {
  // An estimate of 0 means that nobody has estimated the line, so it adds nothing to the total.
  return est_minor > 0 ? 'counted at its estimate' : 'not counted yet';
}

export function lineRows(page: OrderDetail): { rows: LineRow[]; allergens: boolean; total: string } {
  const { order } = page.answer;
  const rows = order.lines.map((line): LineRow => {
    const { qty_milli, unit, price_minor, est_minor, price_to_confirm } = line;
    // The price shows only when there is one and it is not flagged. The amount below looks at the
    // flag alone, so a line with no price and an estimate of 900 shows “price to confirm” beside
    // €9.00.
    const isPriced = isPresent(price_minor) && !price_to_confirm;
    return {
      line,
      qty: qtyWords(qty_milli, unit),
      price: isPriced ? sum(page, price_minor) : 'price to confirm',
      amount: price_to_confirm ? countedWords(line) : sum(page, est_minor),
      to_confirm: price_to_confirm === true,
      allergens: allergenChips(page, line),
    };
  });
  // The total is the order's own estimate and not the rows added up, since it also holds the fees
  // that feesNote explains. The allergens flag tells the table whether that column is needed.
  return { rows, allergens: rows.some((row) => row.allergens.length > 0), total: sum(page, order.est_minor) };
}

/** "1–3, 5" */
function runsOf(numbers: readonly number[]): string {
  // Each pair is the first and last number of a run. The numbers must come in ascending order,
  // since each is compared with the end of the last run only.
  const runs: [first: number, last: number][] = [];
  for (const number of numbers) {
    const run = runs.at(-1);
    // For 1, 2, 3, 5 the run [1, 1] grows to [1, 2] and [1, 3]; 5 does not follow 3, so it opens
    // [5, 5], and the result is “1–3, 5”.
    if (run && run[1] === number - 1) run[1] = number;
    else runs.push([number, number]);
  }
  return runs.map(([first, last]) => (first === last ? `${first}` : `${first}–${last}`)).join(', ');
}

/** "milk (1–3, 5), egg (2)" */
export function allergenIndex(lines: readonly Pick<OrderLine, 'n' | 'allergens'>[]): string {
  // A Map keeps the order in which keys were first added, so allergens are listed as they first
  // turn up in the lines. Their numbers ascend as long as the lines do, which runsOf relies on.
  const linesWith = new Map<string, number[]>();
  for (const { n, allergens = [] } of lines) {
    for (const allergen of allergens) getOrCreate(linesWith, allergen, () => []).push(n);
  }
  return [...linesWith].map(([allergen, numbers]) => `${allergen} (${runsOf(numbers)})`).join(', ');
}

/**
 * The falsy forms let a note be written as a condition followed by its sentence; lineNotes drops
 * them at the end.
 */
type Note = string | false | null | undefined;

/** "Line 2 has nuts: Guest 3 has a severe nut allergy." */
export function guestAllergyNotes({ answer }: Pick<OrderDetail, 'answer'>): string[] {
  return answer.allergens.flatMap(({ n, guests }) =>
    guests.map((flag) => {
      const what = allergenText(flag.allergen ?? '');
      const sheet = /owner/i.test(flag.guest) ? ' (their preference sheet)' : '';
      // One final s is cut to make the singular: “nuts” gives “a severe nut allergy”, while
      // “shellfish” stays whole. Without a severity it is just “a shellfish allergy”.
      const allergy = joinPresent([flag.severity, what.replace(/s$/, ''), 'allergy'], ' ');
      return `Line ${n} has ${what}: ${guestName(flag)} has a ${allergy}${sheet}.`;
    }),
  );
}

/** The allergies are kept nowhere on this Mac, so a start at sea leaves them unknown. */
export function unreadAllergiesNote({ answer }: Pick<OrderDetail, 'answer'>): string | null {
  // Only an explicit false counts as unread; null stays silent. With no allergens on the order
  // there is nobody to look up, so there is no warning either.
  if (answer.knows_guests !== false || answer.allergens.length === 0) return null;
  return 'The guests’ allergies could not be read, so nobody is named here: look again once you are connected.';
}

function allergenNotes({ answer }: OrderDetail): Note[] {
  const { order, allergens, knows_guests } = answer;
  const { lines, state } = order;
  // Goes by the words “crew mess” in the label, in any case; an order without a label is not taken
  // for crew food.
  const isForCrew = /crew mess/i.test(order.for?.label ?? '');
  const guestNotes = guestAllergyNotes({ answer });
  // The list of allergens is for the UNSUBMITTED states only, while the guests' notes show in any
  // state. The promise that no guest is allergic needs three things: an order of wine, preference
  // sheets that were really read, and no guest note above. Dropping the knows_guests test would
  // give that promise without knowing.
  return [
    allergens.length > 0 &&
      isOneOf(state, UNSUBMITTED) &&
      `Allergens on ${plural(allergens.length, 'line')}: ${allergenIndex(lines)}.${
        isForCrew ? ' Crew-mess food: no guest preference sheet applies.' : ''
      }`,
    ...guestNotes,
    unreadAllergiesNote({ answer }),
    isOfWine(order) &&
      knows_guests &&
      guestNotes.length === 0 &&
      'Every line carries sulphites (wine). No guest on the trip’s preference sheets is allergic to them.',
  ];
}

function receivedNote({ answer }: OrderDetail, page: OrderDetail): Note {
  const { order, received, receipts } = answer;
  if (!received || receipts.length === 0) return null;
  // Differences are gathered over all receipts of the order, not just the latest.
  const different = receipts.flatMap(({ lines }) => differing(lines)).length;
  const count = order.lines.length;
  if (different === 0) return `Received as ordered: ${count} of ${plural(count, 'line')}, nothing short, no credit.`;
  // False when there is no credit, and joinPresent then leaves it out, so the sentence ends after
  // the count of lines.
  const credit = received.credit_minor > 0 && `credit ${sum(page, received.credit_minor)} asked on the bill`;
  return `${joinPresent([plural(different, 'line differs', 'lines differ'), credit])}.`;
}

/** Why the total is not that of the lines. They keep their prices when a quote is chosen. */
function feesNote(page: OrderDetail): Note {
  const { order, quotes } = page.answer;
  // Fees may be negative, when the chosen quote comes out below the lines. A missing value counts
  // as 0 and gives no note.
  const fees = order.fees_minor ?? 0;
  if (fees === 0) return null;
  if (!quotes.some(({ state }) => state === 'chosen')) return `The total includes ${sum(page, fees)} of fees.`;
  // The sign goes into the word and the figure stays positive: -18,000 reads “€180.00 below its
  // lines”.
  return `By the quote that was chosen, the total is ${sum(page, Math.abs(fees))} ${fees < 0 ? 'below' : 'above'} its lines.`;
}

/** The sentences under the lines. */
export function lineNotes(page: OrderDetail): string[] {
  const { order, landed } = page.answer;
  // The order of this list is the order on the page. The landed sentence is held back while the
  // order is submitted, and its replace makes it end in one full stop whether or not it already
  // had one.
  const notes: Note[] = [
    feesNote(page),
    ...allergenNotes(page),
    ...order.lines
      .filter((line) => line.price_to_confirm)
      .map((line) => `${line.text} has its price to confirm: it is ${countedWords(line)} in the total.`),
    ...page.critical.map(({ name, on_hand_milli, min_milli, qty_milli }) =>
      joinPresent([
        `Critical spare: ${name}`,
        `${dec(on_hand_milli)} on board of min ${dec(min_milli)}`,
        `this order brings ${dec(qty_milli)}.`,
      ]),
    ),
    receivedNote(page, page),
    order.state !== 'submitted' && landed && landed.words.replace(/\.?$/, '.'),
  ];
  return notes.flatMap((note) => note || []);
}

function authorName({ answer: { order }, people }: OrderDetail): string | null {
  // Whoever submitted the order comes first, and whoever made it stands in when nobody has
  // submitted it. The result may be null, so callers supply “its author”.
  return nameOf(people, order.submitted?.by || order.made?.by);
}

/** How an approver sends an order back: the sheet's title, the field's hint and the line under it. */
export function sendBackWords(page: OrderDetail): { title: string; note: string; summary: string } {
  const { order, supplier, readiness, check } = page.answer;
  const name = authorName(page);
  const label = order.for?.label;
  // When there is no date to approve by, this is falsy, and the last fact falls back to the note
  // of the check.
  const approveBy = readiness?.approve_by && `approve by ${dayLong(readiness.approve_by)}`;
  // The facts that are missing drop out together with their separators, so an order without a
  // supplier or a date still reads as one clean line.
  const facts = joinPresent([
    order.number || 'The order',
    supplier?.name,
    plural(order.lines.length, 'line'),
    sum(page, order.est_minor),
    approveBy ? `${approveBy}${label ? ` for the ${jobOf(label)}` : ''}` : check?.note,
  ]);
  return {
    title: `Send ${order.number || 'the order'} back to ${name ?? 'its author'}?`,
    note: `${name ? firstName(name) : 'Its author'} can change the lines and submit it again.`,
    summary: `${facts}.`,
  };
}

export function rejectWords(page: OrderDetail): { title: string; note: string } {
  const { order, readiness } = page.answer;
  const label = order.for?.label;
  const due = readiness?.due_on;
  // Needs both a due date and a label; with either missing the note ends after “is told.”
  const job = due && label ? ` The ${jobOf(label)} still needs its parts by ${dayLong(due)}.` : '';
  return {
    title: `Reject ${order.number || 'the order'} · ${sum(page, order.est_minor)}?`,
    note: `The order closes; ${authorName(page) ?? 'its author'} is told.${job}`,
  };
}

/** By how much a supplier may raise an order without a new approval: "5%" */
export function mostAbove({ rules }: OrderDetail): string {
  // Null rules are turned into undefined so that rulesOf can fall back on its own values.
  // repliedWords quotes this figure, so it has to come from the same rules that supplierEdit
  // applies.
  return pct(rulesOf(rules ?? undefined).supplier_edit_bp);
}

/** What a supplier's reply makes of the total. It is held against what was approved, which an earlier reply may have raised. */
export function repliedWords(page: OrderDetail, after: number): string {
  const { order } = page.answer;
  // Taken from the approvals and not from est_minor, which an earlier reply may have moved. With
  // 100,000 approved, an estimate of 104,000 and a reply of 108,000, the arrow runs from €1,040.00
  // to €1,080.00 but the rise is judged from €1,000.00.
  const approved = approvedMinor(order);
  const { reapprove } = supplierEdit(approved, after, page.rules ?? undefined);
  // The approved sum is named only when it differs from the figure before the arrow; otherwise the
  // reader already sees it there.
  const what = approved === order.est_minor ? '' : ` the ${sum(page, approved)} approved`;
  const warning = reapprove && `more than ${mostAbove(page)} above${what}: it needs approving again`;
  return joinPresent([`${sum(page, order.est_minor)} → ${sum(page, after)}`, warning]);
}

/** Up to how much a person approves alone. */
export function limitWords(role: string | null, dept: string, rules: BudgetRules | null): string {
  // Without rules the default limits are shown, but rules itself stays null, and the steps below
  // depend on that.
  const { captain_minor, manager_minor, hod_minor, quote_over_minor, quotes_wanted } = rules ?? DEFAULT_RULES;
  if (role === 'captain') return `Captain limit ${limit(captain_minor)}`;
  if (isOneOf(role, ['manager', 'owner'])) return `Manager limit ${limit(manager_minor)}`;
  // A limit set for the department goes before the general one for heads of department.
  const own = `Head of department limit ${limit(rules?.hod_dept_minor[dept] ?? hod_minor)}`;
  // The quotes are mentioned only for engineering, only when rules were passed in, and not when
  // the threshold is 0, which here means that there is none to tell of.
  const needsQuotes = dept === 'engineering' && rules && quote_over_minor !== 0;
  return needsQuotes
    ? `${own} · engineering orders above ${money0(quote_over_minor, 'EUR')} need ${quotes_wanted} quotes`
    : `${own} · above it the captain approves`;
}
