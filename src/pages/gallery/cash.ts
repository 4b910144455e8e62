/*
 * Shows a yacht owner's cash views in the gallery, built from live answers with sample payments
 * added where needed. A host element is returned at once, and a search through the managed clients
 * then fills it with the first one that has both funding calls and a cash answer. That answer
 * feeds the opening lines, the operating card, the bill of an open call and the list of requests.
 * The bills in the money-out card are made up, and one of them matches the movement that is
 * invented when the account has none.
 */
import '#pages/budget/parts/parts.css';
import { note } from '#pages/budget/parts/text';
import { dueDaysLine, lwCashOpening } from '#pages/cash/owner/card-models';
import { lwMoneyOutCard, lwOperatingCard, lwRequestsParts } from '#pages/cash/owner/cards';
import { fundingBillView } from '#pages/cash/owner/funding-bill';
import type { MoneyOut } from '#pages/cash/owner/money-out';
import { amountRow, kvRows, pdfRow } from '#pages/cash/parts';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { grid, page, stack } from '#pages/kit/layout';
import { emptyState, loadInto } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { eyebrow } from '#pages/kit/text';
import { type CashAnswer, type CashCall, isOpenCall } from '#shared/cash/forecast';
import { nowIso } from '#shared/clock';
import { addDays } from '#shared/days';
import { money0 } from '#shared/written-money';

/** Cash as the owner's edition shows it, on the first company that has asked its owner for money. */
export function cashSection({ signal }: Surface): Content {
  const host = el('div');
  loadInto(host, {
    signal,
    read: firstFunded,
    draw: (found) => (found ? ownersViews(found) : emptyState({ text: 'Sign in to a yacht with funding requests.' })),
  });
  return host;
}

/**
 * What was read for one client. `calls` has at least one entry, since firstFunded passes over
 * clients without any.
 */
interface Funded {
  yacht: string;
  answer: CashAnswer;
  calls: CashCall[];
}

/**
 * Asks one client after another and stops at the first that fits, so later clients are not read.
 * Null means that none did.
 */
async function firstFunded(): Promise<Funded | null> {
  for (const { id, label: yacht } of await bridge.listManagedClients()) {
    const { calls } = await bridge.cashcalls(id, false);
    // The cash is read only for a client with calls; otherwise this is false. A client with calls
    // but no answer is passed over as well.
    const answer = calls.length > 0 && (await bridge.cash(id, {})).answer;
    if (answer) return { yacht, answer, calls };
  }
  return null;
}

function ownersViews({ yacht, answer, calls }: Funded): HTMLElement {
  // The time is taken once, so the operating card, the bill and the requests all reckon from the
  // same moment.
  const reading = { yacht, tz: answer.time_zone, now: nowIso() };
  const topUps = answer.topups.map(({ amount_minor, due_on }) => ({
    amount: money0(amount_minor, answer.currency),
    due: due_on,
  }));
  // All calls may be closed. There is then no bill card, though the requests below are still
  // drawn.
  const open = calls.find(isOpenCall);
  return page(
    {},
    stack({ gap: 1 }, note(lwCashOpening(answer)), note(dueDaysLine(topUps, answer.as_of))),
    grid(
      { columns: 2, gap: 4, align: 'start' },
      stack(
        { gap: 4 },
        lwOperatingCard(withMovements(answer, reading.now), reading.now),
        lwMoneyOutCard(sampleBills(answer.as_of), answer),
      ),
      open && billCard(fundingBillView(open, reading)),
    ),
    lwRequestsParts(calls, reading, true),
  );
}

/**
 * The parameter takes its type from fundingBillView, so a change to what that returns shows up
 * here at compile time.
 */
function billCard({ row, title, amount, line, facts, pdf, why, balance, pay }: ReturnType<typeof fundingBillView>) {
  return card(
    { title, subtitle: row.sub },
    amountRow(amount, row.chip),
    note(line),
    kvRows(facts),
    pdfRow(pdf),
    why && [eyebrow(`${why.title} · ${why.head[0]}`), kvRows(why.rows, why.total)],
    [balance, ...pay].map((words) => words && note(words)),
  );
}

/** A balance that has just been read has no movements since, and so no card. */
function withMovements(answer: CashAnswer, at: string): CashAnswer {
  const account = answer.operating_now;
  // An account with real movements is shown as it is, and a missing account stays missing. The
  // sample is added only to an empty list.
  if (!account || account.movements.length > 0) return answer;
  const paid = { at, what: 'Riviera Fuel RF-2291', ref: null, kind: 'bill', object: 'RF-2291' } as const;
  // The invented payment is taken off the balance too, so the last movement and the account agree:
  // 5,000,000 becomes 3,157,950. The result is a copy, and the other cards keep the answer as it
  // was read.
  const balance_minor = account.balance_minor - 1_842_050;
  const movements = [{ ...paid, amount_minor: -1_842_050, balance_after_minor: balance_minor }];
  return { ...answer, operating_now: { ...account, movements, balance_minor } };
}

/**
 * Due days are counted from the given day, so the bills stay current whenever the gallery is
 * opened. The first paid bill repeats the number and amount used in withMovements, so both cards
 * tell of the same payment.
 */
function sampleBills(today: string): MoneyOut {
  const bill = (payee: string, number: string, amount_minor: number, dueIn: number) => ({
    bill: number,
    payee,
    number,
    amount_minor,
    currency: 'EUR',
    due: addDays(today, dueIn),
  });
  return {
    paid: [
      { ...bill('Riviera Fuel', 'RF-2291', 1_842_050, 0), paid_on: today, state: 'paid' },
      { ...bill('Port Vauban', 'PV-118', 620_000, 2), paid_on: today, state: 'paying' },
    ],
    still: [bill('Marine Laundry', 'ML-904', 48_600, 9)],
  };
}
