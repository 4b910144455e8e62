/** Asks a charterer for more money. The service makes the invoice and sends it in one step, and decides who may ask. */
import { isOnline } from '#core/network/installation';
import { recordIdFor } from '#core/network/keys';
import { apaStep } from '#core/provisioning/client/routes';
import { nowIso } from '#shared/clock';
import type { InvoiceRefusal, SalesInvoice } from '#shared/invoicing/records';
import { isPositiveInteger, textOrNull } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { invoiceOf } from '../client';
import { moneyWords } from '../confirmation';
import { type Company, companyOf, draftKey, journal, note } from '../kept';
import { CODES, fail, NO_UID, OFFLINE, refusalWords } from '../refusals';
import { currentCharter, lastAsked, receivedOf } from './charter';

/** Top-ups that were cancelled one after the other. */
const MOST_PAST = 20;

interface Asking extends Company {
  period: string;
  amount_minor: number;
  /** The numbers of the unpaid top-ups that the person knows of, and wants to ask for more beside. */
  told: readonly string[];
}

export async function topup(mcId: number, period: string, amount_minor: number, told: readonly string[] = []) {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  if (!isPositiveInteger(amount_minor)) return fail('The amount to ask for', CODES.unusable);
  if (!isOnline()) return OFFLINE;
  const known = await currentCharter(company.primary, period);
  if (!known.ok) return known;
  // An old copy lacks what others have asked for since.
  if (known.kept_at !== null) return OFFLINE;

  const asking = { ...company, period, amount_minor, told };
  const last = await lastAsked(company.primary, known.detail);
  if (last && last.state !== 'paid' && !told.includes(last.number)) {
    return isOfLostAnswer(asking, last) ? made(asking, last, null) : askedBefore(last, told);
  }

  triesOf(asking).take();
  const answer = await askService(asking, receivedOf(known.detail), last);
  if (!answer.ok) {
    const { code, error, offline } = answer;
    return fail(refusalWords(code, error), code, offline ? { offline: true } : {});
  }
  const invoice = invoiceOf(answer.data.invoice);
  // Somebody else asked for another sum at the same time.
  if (invoice && invoice.total_minor !== amount_minor) {
    triesOf(asking).forget();
    return askedBefore(invoice, told);
  }
  return made(asking, invoice, textOrNull(answer.data.text));
}

/** Remembers, until one succeeds, that this Mac has tried to ask for the sum. */
function triesOf({ uid, period, amount_minor }: Asking) {
  return draftKey(uid, `topup:${period}:${amount_minor}`);
}

/** Whether an earlier try from here made the invoice, and only its answer did not arrive. */
function isOfLostAnswer(asking: Asking, invoice: SalesInvoice): boolean {
  const isNoted = journal(asking.uid).some(({ id }) => id === invoice.id);
  return triesOf(asking).isTaken() && !isNoted && invoice.total_minor === asking.amount_minor;
}

/**
 * The key follows from what was asked for and received until now, so that two people who ask at once make one invoice,
 * whatever their sums. Where the invoice under a key is a thing of the past, the next round asks under another.
 */
async function askService(asking: Asking, received: number, last: SalesInvoice | null) {
  const { primary, uid, period, amount_minor, told } = asking;
  const ask = (round: number) => {
    const draft_key = recordIdFor(uid, 'topup', `${period}:${received}:${last?.number ?? ''}:${round}`);
    return apaStep(primary, period, 'topup-request', { amount_minor, draft_key, notify: true });
  };
  let answer = await ask(0);
  for (let round = 1; round < MOST_PAST && isPast(answer, told); round++) answer = await ask(round);
  return answer;
}

/** Whether what was asked for under its key has been paid or cancelled since, or the person knows of it and means another. */
function isPast(answer: Awaited<ReturnType<typeof apaStep>>, told: readonly string[]): boolean {
  if (!answer.ok) return answer.code === CODES.wrongState;
  const invoice = invoiceOf(answer.data.invoice);
  return invoice !== null && (invoice.state === 'paid' || told.includes(invoice.number));
}

/** Why a charterer who owes an earlier top-up is not asked unawares. */
function askedBefore(asked: SalesInvoice, told: readonly string[]): InvoiceRefusal {
  const sum = moneyWords(asked.due_minor, asked.currency);
  const by = asked.created?.by_label ? ` by ${asked.created.by_label}` : '';
  const words = `The charterer was asked for a top-up${by} on ${shortDayText(asked.issue_date)}, and ${sum} of it is still to come (${asked.number})`;
  return { ...fail(words), told: [...told, asked.number] };
}

/** A company that makes no invoices gets a text to send to the broker instead. */
function made(asking: Asking, invoice: SalesInvoice | null, text: string | null) {
  triesOf(asking).forget();
  if (invoice) noteInvoice(asking, invoice);
  return { ok: true as const, invoice, text };
}

function noteInvoice({ uid, amount_minor }: Asking, invoice: SalesInvoice): void {
  const amount = moneyWords(amount_minor, invoice.currency).replace(/\.00$/, '');
  const label = invoice.source?.label || 'charter’s';
  const at = nowIso();
  const said = `Created and sent from the ${label} APA (Ask for ${amount}) with a pay request`;
  note(uid, invoice, { act: 'created', note: said }, at);
  note(uid, invoice, { act: 'sent', note: null }, at);
}
