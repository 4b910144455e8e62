/** Asking the charterer for more: the sheet during the charter, and the page of one that spent more than it had. */
import { charterNo } from '#pages/budget/charter/advance/week-words';
import { spanOf } from '#pages/budget/words/days';
import { iw } from '#pages/invoicing/words/fill';
import {
  acts,
  btn,
  card,
  chip,
  kv,
  link,
  money,
  type Nodes,
  p,
  type Screen,
  type Sheet,
} from '#pages/kit/screens/nodes';
import { dayParts } from '#shared/days';
import type { CharterDetail } from '#shared/provisioning/charter';
import { closingTopup } from '#shared/provisioning/close-out';
import { joinPresent } from '#shared/text';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';
import { isPresent } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf } from '#shared/zones';
import {
  type ApaAct,
  type ApaFacts,
  type ApaNode,
  apaState,
  brokerOf,
  currencyOf,
  daysWords,
  headOf,
  nameOf,
  nowWords,
  statementOf,
  stepCard,
} from './words';

/**
 * Builds the two screens for asking a charterer for more money: a sheet used while the charter
 * runs, and the page of a close that left a top-up due. Both are made afresh from the facts and
 * the detail, and hold no state; the host keeps what was typed and handles the acts that the
 * buttons carry. For the page, topupOf gathers the amounts once, and the cards, steps and figures
 * all draw on that one result, so they agree with each other.
 */
export interface TopupSheet {
  kind: 'topup';
  /** As typed. */
  amount: string;
  error: string | null;
}

/**
 * The order matters: `reached` in topupOf is an index into this list.
 */
const STEPS = ['Top-up due', 'Asked', 'Paid and matched'];

/** "3–9 Jun 2026" */
export function datedSpan({ period }: CharterDetail): string {
  const [span, year] = [spanOf(period), String(dayParts(period.ends_on).year)];
  // The year is added unless the span already ends with it, so it is never written twice.
  return span.endsWith(year) ? span : `${span} ${year}`;
}

function vatWords(): string {
  return `“${iw('tax.apa')}”`;
}

export function topupSheet(facts: ApaFacts, detail: CharterDetail, { amount, error }: TopupSheet): Sheet<ApaAct> {
  const { period, apa, figures, open_orders } = detail;
  const currency = currencyOf(detail);
  const whole = (minor: number) => money0(minor, currency);
  // What the APA has had in all: 2000000 at the start and 500000 in top-ups make a base of
  // 2500000, the amount that "APA left" is measured against.
  const base = figures.received_minor + figures.topups_minor;
  // The first receipt dates the "Received" row, also when later top-ups are part of its amount.
  const since = apa?.received?.[0]?.on;
  const left = whole(figures.balance_minor);
  const hint = figures.low
    ? `The APA is below ${Math.round(figures.low_bp / 100)}%: ${left} left.`
    : `The APA has ${left} left: nothing needs asking now.`;
  // Null when the typed text is no usable amount. refusalOfAmount then gives the reason that turns
  // the button off. Nothing is sent from here; the amount travels in the button's act.
  const amountMinor = typedHundredths(amount, currency);
  const unready = amountMinor === null ? refusalOfAmount('Type an amount first', amount) : null;
  const invoice = `An APA top-up invoice to ${brokerOf(detail)}, one line “APA top-up, charter ${datedSpan(detail)}” · no VAT, ${vatWords()} · with its pay request (a QZ- reference and a QR).`;
  return {
    eyebrow: joinPresent([charterNo(period), `charter ${datedSpan(detail)}`]),
    title: [`Ask for an APA top-up · ${nameOf(period, 'the charter')}`],
    c: [
      p(joinPresent([`To ${brokerOf(detail)}`, period.charter?.broker?.email, 'the broker’s client account']), 'sub'),
      kv([
        { k: 'Received', v: whole(base), sub: [since && dayLong(since)] },
        {
          k: 'Committed',
          v: whole(figures.committed_minor),
          sub: [open_orders.flatMap(({ number }) => number ?? []).join(', ')],
        },
        { k: 'APA left', v: `${left} of ${whole(base)}` },
        {
          k: `Trip allowance · ${Math.round(figures.allowance_bp / 100)}%`,
          v: `${whole(figures.allowance_minor)} · ${whole(figures.allowance_used_minor)} used`,
        },
      ]),
      {
        k: 'field',
        label: 'Amount to ask for',
        name: 'amount',
        input: { t: 'money', value: amount, placeholder: '0.00' },
        hint: [hint],
      },
      p('What asking makes', 'lbl'),
      p(invoice, 'note'),
      p('APA money is the charterer’s: a top-up never counts in the budget or in Cash.', 'note'),
      error && p(error, 'warn'),
    ],
    acts: [
      btn('Cancel', { a: 'close-sheet' }),
      btn(
        'Ask for the top-up',
        { a: 'topup', amountMinor: amountMinor ?? 0 },
        { primary: true, off: facts.notInvoicing ? 'Your role does not ask for top-ups' : unready },
      ),
    ],
    close: { a: 'close-sheet' },
  };
}

/** Everything about the one top-up that a close, or the late bills after it, leave due. */
function topupOf(detail: CharterDetail) {
  const { apa } = detail;
  const { statement } = statementOf(detail);
  const { due_minor: due, asked, asked_minor, received, received_minor } = closingTopup(apa, statement);
  // Never below zero, so a charterer who paid more than was due isn't shown a negative debt. With
  // 120000 due and 50000 received, 70000 is left; if 30000 of that has been asked for, 40000 is
  // unasked.
  const left = Math.max(0, due - received_minor);
  // Used when no money has come: 1 if an invoice exists, else 0. Money received puts the charter
  // at 2 even without an invoice.
  const unpaid = asked ? 1 : 0;
  return {
    currency: currencyOf(detail),
    statement,
    due,
    left,
    /** What nobody has asked for yet. */
    unasked: Math.max(0, left - asked_minor),
    asked,
    asked_minor,
    received,
    received_minor,
    reached: received ? 2 : unpaid,
  };
}

type Topup = ReturnType<typeof topupOf>;

function askButton({ notYours }: ApaFacts, { due, left, unasked, asked, currency }: Topup) {
  // An invoice counts as made once it leaves nothing unasked. If part of the debt is still
  // unasked, the button stays open for the rest.
  const made = unasked === 0 && asked && `${asked.number ?? 'The invoice'} is made`;
  // The first reason that applies is shown: already made, then not this person's step, then
  // nothing due. Null leaves the button on.
  const off = made || notYours || (left === 0 && 'Nothing is due') || null;
  // Takes the first amount that isn't zero. With 40000 unasked of 70000 left it names the 40000;
  // once all is asked for it names the 70000, and after full payment the original due.
  const words = `Ask for ${money0(unasked || left || due, currency)}`;
  return btn<ApaAct>(words, { a: 'topup-invoice' }, { primary: unasked > 0, off });
}

/** Null unless the charterer still owes what late bills cost beyond the money held back for them. */
export function askForLateBills(facts: ApaFacts, detail: CharterDetail) {
  const topup = topupOf(detail);
  // Tests what is left, not what is unasked, so the button remains, switched off, while an invoice
  // waits for its money.
  return topup.left > 0 ? askButton(facts, topup) : null;
}

function askCard(facts: ApaFacts, topup: Topup): ApaNode {
  // The row for money asked for appears when a part is still unasked; it explains why the button
  // names less than the difference.
  const { due, unasked, asked_minor, received_minor, currency } = topup;
  const words =
    'The charter spent more than the APA received. The charterer owes the difference; asking makes an invoice to the broker’s client account with its pay request.';
  return stepCard('Step 1 · ask', 'Top-up due', [
    kv([
      { k: 'At the close', v: money(due, currency, true) },
      received_minor > 0 && { k: 'Received since', v: money(received_minor, currency) },
      unasked > 0 && asked_minor > 0 && { k: 'Asked for, still to come', v: money(asked_minor, currency) },
    ]),
    p(words, 'note'),
    acts<ApaAct>([askButton(facts, topup)], false),
    p('creates the invoice', 'note'),
  ]);
}

function askedCard({ tz }: ApaFacts, detail: CharterDetail, { asked, received, currency }: Topup): ApaNode {
  const number = asked?.number ?? '—';
  const name = `Invoice ${number} and its pay request`;
  // Before an invoice exists the card is a placeholder, and the code below can rely on `asked`.
  if (!asked) return stepCard('Step 2 · asked', name, [p('Asking makes it.', 'note')]);
  // The invoice's id may be missing even when the request is known; the link is then left out.
  const { invoice } = asked;
  const line = `APA top-up, charter ${nameOf(detail.period)} ${spanOf(detail.period)}`;
  const amount = money2(asked.minor, currency);
  return stepCard('Step 2 · asked', name, [
    p([chip('Sent', 'ok'), ` Invoice ${number} `, ...(received ? [chip('Paid', 'ok')] : [])]),
    kv([
      { k: 'To', v: `${brokerOf(detail)} · client account` },
      { k: 'Issued', v: dayTime(asked.at, tz) },
      { k: 'Reference', v: asked.reference ?? '—' },
    ]),
    {
      k: 'table',
      head: [{ s: 'Line' }, { s: 'VAT' }, { s: 'Amount', r: true }],
      rows: [{ cells: [[line], [`no VAT · ${vatWords()}`], [amount]] }],
      foot: [['Total'], [], [amount]],
    },
    isPresent(invoice) && link(asked.number ? `Open ${number}` : 'Open the invoice', { a: 'invoice', id: invoice }),
  ]);
}

function paidWords({ tz }: ApaFacts, { apa }: CharterDetail, topup: Topup): string {
  const { asked, received, received_minor, currency } = topup;
  if (!received) {
    return 'When the broker pays with the reference, the bank line matches the invoice and the money joins the APA.';
  }
  // The reference on the payment comes first, then the one on the invoice, then plain words, so
  // the sentence reads well without either.
  const reference = received.reference ?? asked?.reference ?? 'its reference';
  // The request is a moment and the payment a day, so the moment is first turned into a day in the
  // yacht's zone. Asked at 23:30 UTC on 9 June, it falls on 10 June two hours east, and a payment
  // dated the 10th is the same day.
  const isSameDay = asked && received.on === dayOf(asked.at, tz);
  const paid = `The broker paid with ${reference}${isSameDay ? ' the same day' : ''}`;
  const joined = `the bank line matched the invoice and the ${money0(received_minor, currency)} joined the APA.`;
  return `${paid}; ${joined}${apaState(apa) === 'closed' ? ' The charter’s APA is closed.' : ''}`;
}

function storyCard({ tz }: ApaFacts, { due, asked, received, currency }: Topup): ApaNode {
  // A stage that hasn't happened leaves an empty value in the list, and the filter takes it out
  // before drawing.
  const items = [
    { when: [], what: [`Top-up due ${money0(due, currency)}`] },
    asked && {
      when: [dayTime(asked.at, tz)],
      what: [`Asked · ${asked.number ?? 'the invoice'} issued with its pay request`],
    },
    received && { when: [received.on && dayLong(received.on)], what: ['Paid · matched to the APA'] },
  ];
  return card('At the close', [{ k: 'tl', items: items.filter(isPresent) }]);
}

function figuresOf(detail: CharterDetail, { due, statement, currency }: Topup): ApaNode {
  const { period, figures } = detail;
  const whole = (minor: number) => [money0(minor, currency)];
  const perDay = statement.food_bar_per_guest_day_minor;
  // The guest-day figure becomes false when there is no rate, which the filter below removes; the
  // other two always stand.
  const items = [
    {
      k: ['APA received'],
      v: whole(figures.received_minor),
      sub: [joinPresent([nameOf(period), charterNo(period)])],
    },
    { k: ['Top-up due'], v: whole(due), sub: ['from the charterer at the close'] },
    isPresent(perDay) && {
      k: ['Food and bar a guest-day'],
      v: whole(perDay),
      sub: [`${statement.guest_days} guest-days · over the APA`],
    },
  ];
  return { k: 'figs', items: items.filter((item) => item !== false) };
}

/** For a charter whose close leaves a top-up due. */
export function topupPage(facts: ApaFacts, detail: CharterDetail): Screen<ApaAct> {
  const { period } = detail;
  const topup = topupOf(detail);
  const { due, left, received, received_minor, reached, currency } = topup;
  const steps = STEPS.map((s, index) => {
    // Any receipt marks all three steps as done; without that test the last would stay at "now",
    // since `reached` stops at 2. Asked but unpaid gives done, now, next.
    const isDone = index < reached || received !== null;
    return { n: String(index + 1), s, state: isDone ? 'done' : index === reached ? 'now' : 'next' } as const;
  });
  const cards: Nodes<ApaAct> = [
    askCard(facts, topup),
    askedCard(facts, detail, topup),
    stepCard('Step 3 · paid', 'Paid and matched', [
      received?.on && p(dayLong(received.on)),
      p(paidWords(facts, detail, topup), 'note'),
    ]),
  ];
  // The amount received, or the amount due while nothing has come. The chip for an unpaid top-up
  // names what is left instead.
  const shown = money0(received_minor || due, currency);
  return {
    ...headOf(facts, detail),
    title: `APA top-up · ${nameOf(period, 'the charter')}`,
    chips: [
      chip(received ? `Top-up paid · ${shown}` : `Top-up due · ${money0(left, currency)}`, received ? 'ok' : 'warn'),
      nowWords(facts),
    ],
    body: [
      p(
        joinPresent([
          joinPresent(['Charter', charterNo(period)], ' '),
          period.name,
          daysWords(period),
          period.charter?.broker?.name,
          `as of ${dayTime(facts.readAt, facts.tz)}`,
        ]),
        'sub',
      ),
      figuresOf(detail, topup),
      { k: 'steps', items: steps },
      { k: 'grid', main: cards, side: [storyCard(facts, topup)] },
      p(
        `APA money is the charterer’s: the top-up never counts in the budget or in Cash. It is shown in the year’s APA as “top-ups ${shown}”.`,
        'note',
      ),
    ],
  };
}
