/** Asking a charterer for more money, once the yacht has spent the charter's advance. */
import { isOnline } from '#core/network/installation';
import { recordIdFor } from '#core/network/keys';
import { apaStep } from '#core/provisioning/client/routes';
import { charter } from '#core/provisioning/close-out';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import type { InvoiceFacts, InvoiceRefusal, InvoiceTopupData, SalesInvoice } from '#shared/invoicing/records';
import type { CharterDetail } from '#shared/provisioning/charter';
import { closingTopup, withoutCancelled } from '#shared/provisioning/close-out';
import { isPositiveInteger, numberOr, textOrNull } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { invoiceOf } from './client';
import { moneyWords } from './confirmation';
import { factsOf } from './facts';
import { companyOf, draftKey, journal, keptList, note } from './kept';
import { showOne } from './read';
import { CODES, fail, NO_UID, OFFLINE, refusalWords } from './refusals';

/** Top-ups that were cancelled one after the other. */
const MOST_PAST = 20;

/**
 * Each caller works on a detail that has been through withoutCancelled, which is given showOne to
 * look up an invoice by its id. A failure keeps its offline mark, so the page can tell a lost
 * connection from a refusal.
 */
async function currentCharter(primary: number, period: string) {
  const answer = await charter(primary, period);
  if (!answer.ok) return fail(answer.error, answer.code, answer.offline ? { offline: true } : {});
  return { ...answer, detail: await withoutCancelled(answer.detail, (invoice) => showOne(primary, invoice)) };
}

/**
 * Without a statement or draft, say 10000 was received, 2000 came from top-ups, and 15500 was
 * spent. Then 3500 is left. If 1000 of that has been asked for, topup_minor is 2500 and
 * asked_minor 1000. If all 3500 has been asked for, topup_minor is the whole 3500 and asked_minor
 * 0.
 */
function figuresOf({ apa, statement, draft, figures }: CharterDetail) {
  const account = statement ?? draft;
  const received_minor = (figures?.received_minor ?? 0) + (figures?.topups_minor ?? 0);
  // A second statement puts the invoices that came late in the place of their estimates.
  const late = sumBy(apa?.true_ups ?? [], (trueUp) => {
    // An estimate of 30000 that turned out as 34500 adds 4500 to what was spent, and one that came
    // in lower takes some away.
    return numberOr(trueUp.actual_minor, 0) - numberOr(trueUp.estimate_minor, 0);
  });
  const spent_minor = (account?.spent_minor ?? figures?.spent_minor ?? 0) + late;
  const topup = closingTopup(apa, account);
  // With an account, the due sum comes from closingTopup and does not yet count what was received
  // towards it, so the next line takes that off. Without one, received_minor is already subtracted
  // here and must not be taken off twice.
  const due = account ? topup.due_minor : spent_minor - received_minor;
  const left = Math.max(0, due - (account ? topup.received_minor : 0));
  const unasked = Math.max(0, left - topup.asked_minor);
  return {
    received_minor,
    spent_minor,
    refunded_minor: apa?.refund?.kind === 'refund' ? apa.refund.minor : 0,
    topup_minor: unasked || left,
    asked_minor: unasked && topup.asked_minor,
    currency: apa?.currency ?? 'EUR',
  };
}

/**
 * Null stands both for no earlier request and for one that showOne could not give.
 */
async function lastAsked(mcId: number, { apa, statement, draft }: CharterDetail): Promise<SalesInvoice | null> {
  const asked = closingTopup(apa, statement ?? draft).asked?.invoice;
  const shown = typeof asked === 'number' ? await showOne(mcId, asked) : null;
  return shown?.ok ? shown.invoice : null;
}

export async function topupData(
  mcId: number,
  period: string,
): Promise<{ ok: true; data: InvoiceTopupData; facts: InvoiceFacts } | InvoiceRefusal> {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  const { primary, uid } = company;
  const answer = await currentCharter(primary, period);
  if (!answer.ok) return answer;
  const { detail } = answer;
  const { name = null, starts_on, ends_on, charter: terms } = detail.period;
  const list = keptList(uid).get()?.list ?? null;
  const figures = figuresOf(detail);
  // The earlier invoice is looked up only when asked_minor is 0. Above 0, the suggested sum
  // already leaves out what was asked for.
  const data: InvoiceTopupData = {
    ...{ period, name, starts_on, ends_on, to: terms?.broker?.name ?? null },
    ...figures,
    next: list?.next_number ?? null,
    invoice: figures.asked_minor > 0 ? null : await lastAsked(mcId, detail),
  };
  return { ok: true, data, facts: factsOf(primary, list) };
}

/**
 * The service creates and sends in one step, so two entries are noted with one shared time. The
 * sum loses a trailing .00 in the words.
 */
function noteRequest(uid: string, invoice: SalesInvoice, amountMinor: number): void {
  const amount = moneyWords(amountMinor, invoice.currency).replace(/\.00$/, '');
  const label = invoice.source?.label || 'charter’s';
  const at = nowIso();
  const said = `Created and sent from the ${label} APA (Ask for ${amount}) with a pay request`;
  note(uid, invoice, { act: 'created', note: said }, at);
  note(uid, invoice, { act: 'sent', note: null }, at);
}

/** Why a charterer who owes an earlier top-up is not asked unawares. */
function askedBefore(asked: SalesInvoice, told: readonly string[]): InvoiceRefusal {
  const sum = moneyWords(asked.due_minor, asked.currency);
  const by = asked.created?.by_label ? ` by ${asked.created.by_label}` : '';
  const words = `The charterer was asked for a top-up${by} on ${shortDayText(asked.issue_date)}, and ${sum} of it is still to come (${asked.number})`;
  // The refusal hands back told with this invoice's number added. A caller that sends this list
  // with the next try gets past the check for this invoice.
  return { ...fail(words), told: [...told, asked.number] };
}

type Answer = Awaited<ReturnType<typeof apaStep>>;

/** Whether what was asked for under its key has been paid or cancelled since, or the person knows of it and means another. */
function isPast(answer: Answer, told: readonly string[]): boolean {
  // Only wrongState means that the key's invoice is over. Any other failure, such as a lost
  // connection, ends the rounds and is reported.
  if (!answer.ok) return answer.code === CODES.wrongState;
  const made = invoiceOf(answer.data.invoice);
  return made !== null && (made.state === 'paid' || told.includes(made.number));
}

/**
 * The service makes the invoice and sends it in one step. It also decides who may ask. The key follows from what was
 * asked for and received until now, so that two people who ask at once make one invoice, whatever their sums.
 */
export async function topup(mcId: number, period: string, amount_minor: number, told: readonly string[] = []) {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  if (!isPositiveInteger(amount_minor)) return fail('The amount to ask for', CODES.unusable);
  if (!isOnline()) return OFFLINE;
  const { primary, uid } = company;
  const known = await currentCharter(primary, period);
  if (!known.ok) return known;
  // An old copy lacks what others have asked for since.
  if (known.kept_at !== null) return OFFLINE;
  // This mark belongs to one company, charter and sum on this Mac. It is set before the service is
  // asked and cleared after an answer, to recognise a request whose answer never arrived.
  const tried = draftKey(uid, `topup:${period}:${amount_minor}`);
  const last = await lastAsked(primary, known.detail);
  if (last && last.state !== 'paid' && !told.includes(last.number)) {
    const isNoted = journal(uid).some(({ id }) => id === last.id);
    // Say 50000 was asked for and the connection broke after the service had made the invoice. On
    // the next try the mark is still set, the journal lacks the invoice and its total is 50000, so
    // it is noted and returned as the result instead of being refused as an earlier request.
    const isLostAnswer = tried.isTaken() && !isNoted && last.total_minor === amount_minor;
    if (!isLostAnswer) return askedBefore(last, told);
    tried.forget();
    noteRequest(uid, last, amount_minor);
    return { ok: true as const, invoice: last, text: null };
  }

  const received = figuresOf(known.detail).received_minor;
  const ask = (round: number) => {
    // The sum is left out of the key on purpose of sharing: two requests for different sums in the
    // same state get the same key. Money received or a newer last invoice changes it, and round
    // gives the next key when an invoice under this one is past.
    const draft_key = recordIdFor(uid, 'topup', `${period}:${received}:${last?.number ?? ''}:${round}`);
    return apaStep(primary, period, 'topup-request', { amount_minor, draft_key, notify: true });
  };
  // Taken before the first request, because a mark set afterwards would be missing in just the
  // case where the answer is lost.
  tried.take();
  let answer = await ask(0);
  // Rounds run from 0 to 19 at most, one after the other, since each depends on the answer before
  // it.
  for (let round = 1; round < MOST_PAST && isPast(answer, told); round++) answer = await ask(round);
  // The mark stays set on this path, as a failed answer does not prove that no invoice was made.
  if (!answer.ok) {
    const { code, error, offline } = answer;
    return fail(refusalWords(code, error), code, offline ? { offline: true } : {});
  }
  tried.forget();
  const invoice = invoiceOf(answer.data.invoice);
  // A different total means that the key already had an invoice for another sum. Asking for 50000
  // and getting one of 40000 is therefore answered as an earlier request, and nothing is noted.
  if (invoice && invoice.total_minor !== amount_minor) return askedBefore(invoice, told);
  if (invoice) noteRequest(uid, invoice, amount_minor);
  return { ok: true as const, invoice, text: textOrNull(answer.data.text) };
}
