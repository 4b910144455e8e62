/** What the screen shows from which a charterer is asked for more money. */
import type { InvoiceFacts, InvoiceRefusal, InvoiceTopupData } from '#shared/invoicing/records';
import { factsOf } from '../facts';
import { companyOf, keptList } from '../kept';
import { NO_UID } from '../refusals';
import { currentCharter, figuresOf, lastAsked } from './charter';

/**
 * Unlike the request itself, this accepts a charter with a `kept_at` time, so offline the screen
 * shows the figures last read.
 */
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
  const { name = null, starts_on, ends_on, charter } = detail.period;
  const list = keptList(uid).get()?.list ?? null;
  const figures = figuresOf(detail);
  // `asked_minor` is above zero only while part of the debt is unasked: owed 500 with 200 asked
  // gives a top-up of 300 and no invoice. Once all 500 is asked for, it is 0 and the unpaid
  // invoice is looked up.
  const data: InvoiceTopupData = {
    period,
    name,
    starts_on,
    ends_on,
    to: charter?.broker?.name ?? null,
    ...figures,
    next: list?.next_number ?? null,
    invoice: figures.asked_minor > 0 ? null : await lastAsked(primary, detail),
  };
  return { ok: true, data, facts: factsOf(primary, list) };
}
