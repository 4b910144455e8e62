/** What falls due in the next thirty days, and which of it finds room on the line. */
import type { HomeExtra, PayrollGlance, RenewalDue, VatGlance } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { uniqueBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { dayAndMonth, monthName } from '#shared/written-days';
import { TIMELINE_DAYS, type TimelineEvent } from '../blocks/timeline';
import { daysUntil, isOpenPayroll, PREPARE_DAYS, payrollDue } from '../rules/due';
import { hasEnded, quarterWord } from './day';

/** The least distance in days between two boxes on the same side of the line. */
export const BOX_DAYS = 6;
/**
 * Each side has room at days 0, 6, 12 and so on, so both sides together can hold more than this.
 * The cut comes last and drops the latest boxes.
 */
const MOST_BOXES = 8;
/** An invoice warns from this many days before it is due. */
const PAY_SOON_DAYS = 3;

interface CalendarCompany {
  label: string;
  payroll: PayrollGlance | null;
  renewals: readonly RenewalDue[];
  vat: VatGlance | null;
  /** Owner decisions. */
  waiting?: number;
  nextDue?: HomeExtra['nextDue'];
}

interface CalendarInvoice {
  company: string;
  supplier: string | null;
  amount: number;
  currency: string;
  /**
   * An invoice without a due date gives no event.
   */
  dueDate: string | null;
}

interface CalendarInput {
  now: number;
  /** Whether the home shows several companies. */
  several: boolean;
  /** What several companies with one event in common are called. */
  noun?: string;
  companies: readonly CalendarCompany[];
  invoices?: readonly CalendarInvoice[];
}

/**
 * Events are gathered for each company, named, merged, sorted and only then given a place. The
 * order matters: merging compares the names, and placing expects ascending days.
 */
export function timelineEvents({
  now,
  several,
  noun = 'companies',
  companies,
  invoices = [],
}: CalendarInput): TimelineEvent[] {
  // With a single company every name is null. `together` then leaves no two events with the same
  // day and title, so no event is renamed to a count of companies.
  const nameOf = (label: string) => (several ? label.toUpperCase() : null);
  const events = [
    ...companies.flatMap((company) =>
      eventsOf(company, now).map((event) => ({ ...event, company: nameOf(company.label) })),
    ),
    ...invoices.flatMap((invoice) =>
      invoiceEvents(invoice, now).map((event) => ({ ...event, company: nameOf(invoice.company) })),
    ),
  ];
  // On the same day a warning goes first, so it gets a free box before a milder event, which may
  // end up only counted.
  const ordered = together(events, noun).sort(
    (a, b) => a.d - b.d || Number(b.tone === 'warn') - Number(a.tone === 'warn'),
  );
  return intoBoxes(ordered);
}

type BareEvent = Omit<TimelineEvent, 'company'>;

function eventsOf(company: CalendarCompany, now: number): BareEvent[] {
  const { payroll, renewals, vat, waiting = 0, nextDue } = company;
  const events = [...payrollEvents(payroll, now), ...renewals.flatMap((renewal) => renewalEvents(renewal, now))];
  // VAT has no due day here. Once the quarter has ended and is neither kept nor prepared, it
  // stands at day 0 until one of the two happens.
  if (vat && hasEnded(vat, now) && !vat.kept && !vat.prepared) {
    const when = vat.toCheck > 0 ? `${vat.toCheck} to check` : 'to keep';
    events.push({ d: 0, title: `${quarterWord(vat)} VAT`, when, tone: 'warn' });
  }
  if (waiting > 0) events.push({ d: 0, title: plural(waiting, 'owner decision'), when: 'waiting', tone: 'warn' });
  const days = daysUntil(nextDue?.dueDate, now);
  // A next invoice that is already overdue is left out here, while `invoiceEvents` shows overdue
  // ones at day 0.
  if (nextDue && days !== null && days >= 0 && days <= TIMELINE_DAYS) {
    events.push({ d: days, title: nextDue.supplier || 'An invoice', when: dueWhen(nextDue), tone: 'rose' });
  }
  return events;
}

function payrollEvents(payroll: PayrollGlance | null, now: number): BareEvent[] {
  const due = payrollDue(payroll);
  const days = daysUntil(due, now);
  // There is no lower limit on the days, so an unpaid payroll stays on the line, at day 0, however
  // late it is.
  if (!payroll || payroll.run === 'paid' || !due || days === null || days > TIMELINE_DAYS) return [];
  // These words are used only for negative days: an open payroll at -3 reads as 3 days late, one
  // that is no longer open as not marked as paid.
  const past = isOpenPayroll(payroll) ? `${plural(-days, 'day')} late` : 'not marked as paid';
  return [
    {
      d: Math.max(0, days),
      title: `${monthName(payroll.period)} payroll · ${payroll.crew} crew`,
      when: days < 0 ? past : dayAndMonth(due),
      tone: days <= PREPARE_DAYS && payroll.run !== 'approved' ? 'warn' : 'rose',
    },
  ];
}

function renewalEvents({ name, expiresOn }: RenewalDue, now: number): BareEvent[] {
  const days = daysUntil(expiresOn, now);
  if (days === null || days > TIMELINE_DAYS) return [];
  // Covers today as well as the past: 0 gives "ends today", and -4 gives "ended 4 days ago". Both
  // are drawn at day 0.
  const past = days < 0 ? `ended ${plural(-days, 'day')} ago` : 'ends today';
  return [{ d: Math.max(0, days), title: name, when: days > 0 ? `in ${plural(days, 'day')}` : past, tone: 'warn' }];
}

/**
 * Due in 3 days warns, in 4 it does not. At -2 the event moves to day 0 and its words tell the
 * delay in place of date and amount.
 */
function invoiceEvents(invoice: CalendarInvoice, now: number): BareEvent[] {
  const { supplier, dueDate } = invoice;
  const days = daysUntil(dueDate, now);
  if (!dueDate || days === null || days > TIMELINE_DAYS) return [];
  return [
    {
      d: Math.max(0, days),
      title: supplier || 'An invoice',
      when: days < 0 ? `${plural(-days, 'day')} overdue` : dueWhen({ ...invoice, dueDate }),
      tone: days <= PAY_SOON_DAYS ? 'warn' : 'rose',
    },
  ];
}

function dueWhen({ dueDate, amount, currency }: { dueDate: string; amount: number; currency: string }): string {
  return joinPresent([dayAndMonth(dueDate), wholeMoney(amount, currency)]);
}

/** Tells each event once, and the same event of several companies as one of theirs. */
function together(events: readonly TimelineEvent[], noun: string): TimelineEvent[] {
  // `when` is not part of this key, so a bill that comes both as a company's next invoice and in
  // the list of invoices is told once, even if its words differ.
  const once = uniqueBy(events, ({ company, title, d }) => JSON.stringify([company, title, d]));
  // Here `when` counts and the company does not. Bills of one supplier on one day stay apart if
  // their amounts read differently.
  const groups = Map.groupBy(once, ({ d, title, when }) => JSON.stringify([d, title, when]));
  // The first event of a group stands for all: three companies with the same event become "3
  // COMPANIES".
  return [...groups.values()].flatMap(([first, ...rest]) => {
    if (!first) return [];
    return rest.length > 0 ? { ...first, company: `${rest.length + 1} ${noun.toUpperCase()}` } : first;
  });
}

/** An event without room above or below the line is counted in the nearer box. */
function intoBoxes(events: readonly TimelineEvent[]): TimelineEvent[] {
  const boxes: TimelineEvent[] = [];
  // Holds the very objects that are in `boxes`, so raising `more` on one of them shows in the
  // result.
  const last: Partial<Record<'up' | 'dn', TimelineEvent>> = {};
  for (const event of events) {
    // Above is tried before below. Days 0, 2, 3 and 6 go up, down, into the count of the box at
    // day 2, and up again, since 6 - 0 reaches `BOX_DAYS`.
    const slot = (['up', 'dn'] as const).find((side) => {
      const box = last[side];
      return !box || event.d - box.d >= BOX_DAYS;
    });
    if (slot) {
      const box = { ...event, slot };
      boxes.push(box);
      last[slot] = box;
    } else {
      const { up, dn } = last;
      // Days ascend, so the box with the later day is the nearer one. On a tie the upper box
      // counts the event.
      const nearer = up && dn && dn.d > up.d ? dn : up;
      if (nearer) nearer.more = (nearer.more ?? 0) + 1;
    }
  }
  return boxes.slice(0, MOST_BOXES);
}
