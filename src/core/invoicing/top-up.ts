/** Asking a charterer for more money, once the yacht has spent the charter's advance. */
import { isOnline } from '#core/network/installation';
import { apaStep } from '#core/provisioning/client/routes';
import { charter } from '#core/provisioning/close-out';
import { nowIso } from '#shared/clock';
import type { InvoiceFacts, InvoiceRefusal, InvoiceTopupData, SalesInvoice } from '#shared/invoicing/records';
import { type CharterDetail, closingTopup } from '#shared/provisioning/charter';
import { isPositiveInteger, textOrNull } from '#shared/values';
import { invoiceOf } from './client';
import { moneyWords } from './confirmation';
import { factsOf } from './facts';
import { companyOf, draftKey, keptList, note } from './kept';
import { showOne } from './read';
import { CODES, fail, NO_UID, OFFLINE, refusalWords } from './refusals';

type Figures = Pick<InvoiceTopupData, 'received_minor' | 'spent_minor' | 'topup_minor' | 'currency'>;

function figuresOf({ apa, statement, draft, figures }: CharterDetail): Figures {
  const account = statement ?? draft;
  const received_minor = (figures?.received_minor ?? 0) + (figures?.topups_minor ?? 0);
  const spent_minor = account?.spent_minor ?? figures?.spent_minor ?? 0;
  const due = account?.top_up_due_minor ?? spent_minor - received_minor;
  const paid = account ? closingTopup(apa, account).received_minor : 0;
  const topup_minor = Math.max(0, due - paid);
  return { received_minor, spent_minor, topup_minor, currency: apa?.currency ?? 'EUR' };
}

/** One that was cancelled asks for nothing any more. */
async function lastAsked(mcId: number, { apa, statement, draft }: CharterDetail): Promise<SalesInvoice | null> {
  const asked = closingTopup(apa, statement ?? draft).asked?.invoice;
  const shown = typeof asked === 'number' ? await showOne(mcId, asked) : null;
  return shown?.ok && shown.invoice.state !== 'canceled' ? shown.invoice : null;
}

export async function topupData(
  mcId: number,
  period: string,
): Promise<{ ok: true; data: InvoiceTopupData; facts: InvoiceFacts } | InvoiceRefusal> {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  const { primary, uid } = company;
  const answer = await charter(primary, period);
  if (!answer.ok) return fail(answer.error, answer.code, answer.offline ? { offline: true } : {});
  const { detail } = answer;
  const { name = null, starts_on, ends_on, charter: terms } = detail.period;
  const list = keptList(uid).get()?.list ?? null;
  const data: InvoiceTopupData = {
    ...{ period, name, starts_on, ends_on, to: terms?.broker?.name ?? null },
    ...figuresOf(detail),
    next: list?.next_number ?? null,
    invoice: await lastAsked(mcId, detail),
  };
  return { ok: true, data, facts: factsOf(primary, list) };
}

function noteRequest(uid: string, invoice: SalesInvoice, amountMinor: number): void {
  const amount = moneyWords(amountMinor, invoice.currency).replace(/\.00$/, '');
  const label = invoice.source?.label || 'charter’s';
  const at = nowIso();
  const said = `Created and sent from the ${label} APA (Ask for ${amount}) with a pay request`;
  note(uid, invoice, { act: 'created', note: said }, at);
  note(uid, invoice, { act: 'sent', note: null }, at);
}

/** The service makes the invoice and sends it in one step. It also decides who may ask. */
export async function topup(mcId: number, period: string, amount_minor: number) {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  if (!isPositiveInteger(amount_minor)) return fail('The amount to ask for', CODES.unusable);
  if (!isOnline()) return OFFLINE;
  const { primary, uid } = company;
  const key = draftKey(uid, `topup:${period}:${amount_minor}`);
  const ask = () => apaStep(primary, period, 'topup-request', { amount_minor, draft_key: key.take(), notify: true });
  let answer = await ask();
  const isPast = answer.ok ? invoiceOf(answer.data.invoice)?.state === 'paid' : answer.code === CODES.wrongState;
  if (isPast) {
    // An earlier try, whose answer was lost, made an invoice that has been paid or cancelled since.
    key.forget();
    answer = await ask();
  }
  if (!answer.ok) {
    const { code, error, offline } = answer;
    return fail(refusalWords(code, error), code, offline ? { offline: true } : {});
  }
  key.forget();
  const invoice = invoiceOf(answer.data.invoice);
  if (invoice) noteRequest(uid, invoice, amount_minor);
  return { ok: true as const, invoice, text: textOrNull(answer.data.text) };
}
