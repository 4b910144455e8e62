/** The sheets of a close: sending the statement, marking it acknowledged, and settling a late bill. */
import { charterNo } from '#pages/budget/charter/advance/week-words';
import { btn, card, kv, money, type Nodes, p, type Sheet } from '#pages/kit/screens/nodes';
import type { CharterDetail, Statement } from '#shared/provisioning/charter';
import { HOLDBACK_FOR_MAX, HOLDBACK_FOR_TOO_LONG } from '#shared/provisioning/close-out';
import { joinPresent } from '#shared/text';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';
import { MINUS, money2, plainHundredths } from '#shared/written-money';
import { datedSpan } from '../top-up';
import { type ApaAct, type ApaFacts, brokerOf, type CloseSheetKind, currencyOf, nameOf, statementOf } from '../words';
import { dueOf, lateBills } from './statement';

/** A field is null until something is typed into it. */
export interface CloseSheet {
  kind: CloseSheetKind;
  /**
   * Null shows the broker's address. Text, even when emptied, replaces it.
   */
  email: string | null;
  /**
   * Kept as typed, so that a half-written figure stays in the field. It is read as an amount only
   * in holdbackOf.
   */
  holdback: string | null;
  holdbackFor: string;
  /**
   * Used by two sheets: it may be left out when sending, but is required when marking
   * acknowledged.
   */
  note: string;
  /**
   * Shown as a warning at the foot of the sheet. It is separate from the reason that switches the
   * button off, which is worked out anew each time.
   */
  error: string | null;
}

/**
 * Each opening starts from blank values, so nothing typed in one sheet carries over to another.
 */
export function openedSheet(kind: CloseSheetKind): CloseSheet {
  return { kind, email: null, holdback: null, holdbackFor: '', note: '', error: null };
}

/** What is held back unless the person says otherwise: what was, else the estimates, as far as so much is due back. */
function usualHoldback({ holdback_minor, estimated_minor, due_back_minor }: Statement): number {
  // An earlier holdback of 0 gives way to the estimates. With 600 estimated and 1,000 due back the
  // result is 600; with only 400 due back it is 400. When more was spent than received, the due
  // figure is negative and the result is 0.
  return Math.min(holdback_minor || estimated_minor, Math.max(0, due_back_minor));
}

/** Null for a text that is no amount. */
function holdbackOf({ holdback }: CloseSheet, statement: Statement): number | null {
  // A blank field means the usual amount, while a typed 0 means that nothing is held back. That is
  // why zero has to be allowed here. Null can therefore come only from typed text.
  return holdback?.trim()
    ? typedHundredths(holdback, statement.currency, { allowZero: true })
    : usualHoldback(statement);
}

function emailOf({ email }: CloseSheet, { period }: CharterDetail): string {
  // Only null falls back to the broker's address. An emptied field stays empty, so whyNotSent
  // refuses it instead of quietly using the address on file.
  return (email ?? period.charter?.broker?.email ?? '').trim();
}

/** Why the statement cannot be sent yet. */
function whyNotSent(detail: CharterDetail, statement: Statement, sheet: CloseSheet): string | null {
  // The reasons are tried in the order of the fields and the first one is given. The address is
  // only checked for an @.
  if (!emailOf(sheet, detail).includes('@')) return 'The e-mail the link goes to';
  if (holdbackOf(sheet, statement) === null) {
    // holdbackOf gives null only when something was typed, so the fallback here serves the type.
    return refusalOfAmount('Type the amount held back as a figure', sheet.holdback ?? '');
  }
  // The length is measured after trimming, as statementToSend also trims, so spaces at the ends do
  // not count towards the limit.
  return sheet.holdbackFor.trim().length > HOLDBACK_FOR_MAX ? HOLDBACK_FOR_TOO_LONG : null;
}

/** What sending the statement sends, or why it cannot be sent yet. */
export function statementToSend(detail: CharterDetail, sheet: CloseSheet) {
  const { statement } = statementOf(detail);
  // The same check switches the button off in sendSheet. Asking again here means that no body is
  // built from a sheet that cannot be sent, and the caller gets either a reason or a body.
  const why = whyNotSent(detail, statement, sheet);
  if (why) return { why };
  // Blank texts are not sent as empty strings: the note becomes null, and holdback_for is left out
  // of the body.
  const [holdback_for, note] = [sheet.holdbackFor.trim(), sheet.note.trim() || null];
  // Not null at this point, because whyNotSent has already refused a text that is no amount. The
  // type does not show this, so the order of the two must stay.
  const holdback_minor = holdbackOf(sheet, statement);
  return {
    body: {
      to: 'broker',
      email: emailOf(sheet, detail),
      holdback_minor,
      ...(holdback_for && { holdback_for }),
      note,
    },
  };
}

/**
 * The part of a sheet that actsOf fills in. Each sheet below spreads it into its own result.
 */
type Acts = Pick<Sheet<ApaAct>, 'acts' | 'close'>;

function actsOf(label: string, a: 'send' | 'ack' | 'trueup', off: string | null): Acts {
  // Cancel and the sheet's own close share one act, so both ways out do the same. A null for off
  // leaves the main button on.
  const close = { a: 'close-sheet' } as const;
  return { acts: [btn('Cancel', close), btn(label, { a }, { primary: true, off })], close };
}

function sendSheet(
  { company }: ApaFacts,
  detail: CharterDetail,
  statement: Statement,
  sheet: CloseSheet,
): Sheet<ApaAct> {
  const currency = currencyOf(detail);
  const { due_back_minor } = statement;
  // While the typed text is no amount, the hint goes on reckoning with the usual holdback. With
  // 1,000 due back, 600 held gives a refund now of 400, and 1,200 held gives 0, not a negative
  // figure.
  const usual = usualHoldback(statement);
  const refund = Math.max(0, due_back_minor - (holdbackOf(sheet, statement) ?? usual));
  const hint = `Due back ${money2(due_back_minor, currency)} · refund now ${money2(refund, currency)}`;
  return {
    title: ['Send the statement'],
    c: [
      p(
        `A PDF with every receipt, estimates marked, and an acknowledgement link for ${brokerOf(detail, 'the broker')} (30 days, works once). Tolvik e-mails it on behalf of ${company}.`,
        'sub',
      ),
      {
        k: 'field',
        label: 'E-mail',
        name: 'email',
        input: { t: 'email', value: sheet.email ?? detail.period.charter?.broker?.email ?? '' },
      },
      {
        k: 'field',
        label: `Held back · ${currency}`,
        name: 'holdback',
        input: { t: 'money', value: sheet.holdback ?? plainHundredths(usual) },
        hint: [hint],
      },
      {
        k: 'field',
        label: 'Held back for',
        name: 'holdbackFor',
        input: { t: 'text', value: sheet.holdbackFor, placeholder: 'the wine invoice to come', max: HOLDBACK_FOR_MAX },
        hint: [`At most ${HOLDBACK_FOR_MAX} characters · the statement reads “Held back · …”`],
      },
      {
        k: 'field',
        label: 'Note',
        name: 'note',
        input: { t: 'textarea', value: sheet.note, placeholder: 'The wine invoice is still to come.' },
      },
      sheet.error && p(sheet.error, 'warn'),
    ],
    ...actsOf('Send the statement', 'send', whyNotSent(detail, statement, sheet)),
  };
}

/**
 * Serves both statements, since the page opens it from step 2 and again for statement 2. No link
 * proves this kind of acknowledgement, so a note of more than spaces is required before the button
 * comes on.
 */
function ackSheet(sheet: CloseSheet): Sheet<ApaAct> {
  return {
    title: ['The broker acknowledged'],
    c: [
      p('For an acknowledgement given by e-mail or in person.', 'sub'),
      { k: 'field', label: 'A note', name: 'note', input: { t: 'textarea', value: sheet.note } },
      sheet.error && p(sheet.error, 'warn'),
    ],
    ...actsOf('Mark acknowledged', 'ack', sheet.note.trim() ? null : 'A note first'),
  };
}

/** The order for whose bill money was held back. Of several, none is known to be that of a late bill. */
function estimatedOrder({ lines }: Statement): string | null {
  const estimates = lines.filter(({ evidence }) => evidence === 'estimate');
  // With two estimates the answer is null, and so it is for a line without text. From a single
  // one, the part before the first “ · ” is taken.
  return estimates.length === 1 ? (estimates[0]?.what?.split(' · ')[0] ?? null) : null;
}

function secondStatement(detail: CharterDetail, statement: Statement): Nodes<ApaAct> {
  const { received_minor, spent_minor, refund_now_minor } = statement;
  const { actual_minor, estimate_minor, refund_minor } = dueOf(detail, statement);
  const currency = currencyOf(detail);
  const amount = (minor: number) => money(minor, currency);
  // The actual bill takes the place of its estimate. Say 10,000 was received and 9,000 spent, with
  // a 600 estimate held back and 400 refunded. A bill of 500 makes the spending 8,900 and the
  // return 1,100 in all. Less the 400 already refunded that leaves 700, the same as 600 held plus
  // the 100 saved.
  const spent = spent_minor - estimate_minor + actual_minor;
  const to = joinPresent([`To ${brokerOf(detail, 'the broker')}`, detail.period.charter?.broker?.email]);
  return [
    kv([
      { k: lateBills(detail).length > 0 ? 'Spent, with the actual bill' : 'Spent', v: amount(spent) },
      { k: 'Back to the charterer in all', v: amount(received_minor - spent) },
      { k: 'Refunded before · statement 1', v: amount(refund_now_minor) },
      { k: 'This refund', v: amount(refund_minor), tot: true },
    ]),
    p(`${to} · with its own acknowledgement link (30 days, works once). Statement 1 stays as sent.`, 'note'),
    refund_minor > 0 &&
      p(
        `Once statement 2 is acknowledged, the ${money2(refund_minor, currency)} refund goes to To Pay as a bill.`,
        'note',
      ),
  ];
}

/** For a bill that never comes: the charterer gets back what was held for it. */
function releaseSheet(detail: CharterDetail, statement: Statement, { error }: CloseSheet): Sheet<ApaAct> {
  // This sheet sends the same “trueup” act as trueUpSheet; only the words and the cards differ.
  // Its button has no reason to be off, as the page offers the sheet only when the step is open.
  const held = money2(statement.holdback_minor, currencyOf(detail));
  return {
    eyebrow: `${nameOf(detail.period)} · statement 2`,
    title: ['No bill is coming'],
    c: [
      p(
        `The ${held} held back goes back to the charterer. A bill that still comes later is the yacht’s to pay.`,
        'sub',
      ),
      p('If the bill is in To Pay already, approve it there first, on this charter’s advance.', 'note'),
      card(`Statement 2 · ${nameOf(detail.period)} · charter ${datedSpan(detail)}`, secondStatement(detail, statement)),
      error && p(error, 'warn'),
    ],
    ...actsOf('Send statement 2', 'trueup', null),
  };
}

function trueUpSheet(detail: CharterDetail, statement: Statement, { error }: CloseSheet): Sheet<ApaAct> {
  const { period } = detail;
  const bills = lateBills(detail);
  const { actual_minor, estimate_minor, refund_minor, due_from_charterer_minor: owed } = dueOf(detail, statement);
  const currency = currencyOf(detail);
  const amount = (minor: number) => money(minor, currency);
  // Negative when the bill came in below the estimate. The row shows the size without a sign, and
  // its label says which way it went.
  const difference = actual_minor - estimate_minor;
  // Written out as text for the formula under the table. That formula appears only when the
  // charterer owes nothing, because otherwise held minus difference would not be the refund.
  const [held, actual, estimate, refund] = [statement.holdback_minor, actual_minor, estimate_minor, refund_minor].map(
    (minor) => money2(minor, currency),
  );
  // Shown beside a bill only if that bill came through an order. One marked as unordered gets
  // nothing there, so the estimate's order is not pinned on it.
  const order = estimatedOrder(statement);
  return {
    eyebrow: `${nameOf(period)} · statement 2`,
    title: [joinPresent(['True-up for a late bill', charterNo(period)])],
    c: [
      card('The late bill', [
        {
          k: 'list',
          rows: bills.map(({ what, came, minor, isUnordered }) => ({
            main: [what],
            sub: [joinPresent([came, 'paid in To Pay'])],
            amt: [amount(minor)],
            end: [!isUnordered && order],
          })),
        },
      ]),
      card('The true-up', [
        kv([
          { k: 'Held back', v: amount(statement.holdback_minor) },
          { k: 'Estimate on statement 1', v: amount(estimate_minor) },
          { k: 'Actual, the late bill', v: amount(actual_minor) },
          { k: `${difference < 0 ? 'Below' : 'Above'} the estimate`, v: amount(Math.abs(difference)) },
          { k: 'Refunded on statement 2', v: amount(refund_minor), tot: true },
          { k: 'Due from the charterer', v: owed > 0 ? amount(owed) : 'nothing' },
        ]),
        owed === 0 &&
          p(
            `Refund = held back ${MINUS} (actual ${MINUS} estimate) = ${held} ${MINUS} (${actual} ${MINUS} ${estimate}) = ${refund}`,
            'note',
          ),
      ]),
      card(`Statement 2 · ${nameOf(period)} · charter ${datedSpan(detail)}`, secondStatement(detail, statement)),
      p('There is no statement 3. A bill that still comes later is the yacht’s to pay.', 'note'),
      error && p(error, 'warn'),
    ],
    ...actsOf('Send statement 2', 'trueup', null),
    width: 640,
  };
}

export function closeSheet(facts: ApaFacts, detail: CharterDetail, sheet: CloseSheet): Sheet<ApaAct> {
  const { statement } = statementOf(detail);
  if (sheet.kind === 'ack') return ackSheet(sheet);
  if (sheet.kind === 'send') return sendSheet(facts, detail, statement, sheet);
  // Chosen again on each call from the bills at hand, not stored in the sheet. If a late bill
  // turns up while the release is open, the next drawing shows the true-up instead.
  const settle = lateBills(detail).length > 0 ? trueUpSheet : releaseSheet;
  return settle(detail, statement, sheet);
}
