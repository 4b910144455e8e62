/** What a charterer has paid, what the yacht has spent of it, and what they were asked for besides. */
import { charter } from '#core/provisioning/close-out';
import { sumBy } from '#shared/collections';
import type { SalesInvoice } from '#shared/invoicing/records';
import type { CharterDetail } from '#shared/provisioning/charter';
import { closingTopup, withoutCancelled } from '#shared/provisioning/close-out';
import { numberOr } from '#shared/values';
import { showOne } from '../read';
import { fail } from '../refusals';

/** As the service has it now or, where `kept_at` has a time, as it was last read. */
export async function currentCharter(primary: number, period: string) {
  const answer = await charter(primary, period);
  if (!answer.ok) return fail(answer.error, answer.code, answer.offline ? { offline: true } : {});
  return { ...answer, detail: await withoutCancelled(answer.detail, (invoice) => showOne(primary, invoice)) };
}

/** The statement that was sent or, before that, its draft. */
function accountOf({ statement, draft }: CharterDetail) {
  return statement ?? draft;
}

export function receivedOf({ figures }: CharterDetail): number {
  return (figures?.received_minor ?? 0) + (figures?.topups_minor ?? 0);
}

function spentOf(detail: CharterDetail): number {
  const spent = accountOf(detail)?.spent_minor ?? detail.figures?.spent_minor ?? 0;
  // A second statement puts the invoices that came late in the place of their estimates.
  const beyondEstimates = sumBy(detail.apa?.true_ups ?? [], (trueUp) => {
    return numberOr(trueUp.actual_minor, 0) - numberOr(trueUp.estimate_minor, 0);
  });
  return spent + beyondEstimates;
}

/** What the charterer still has to pay, whether or not they were asked for it. */
function owedOf(detail: CharterDetail): number {
  const account = accountOf(detail);
  if (!account) return Math.max(0, spentOf(detail) - receivedOf(detail));
  const { due_minor, received_minor } = closingTopup(detail.apa, account);
  return Math.max(0, due_minor - received_minor);
}

export function figuresOf(detail: CharterDetail) {
  const { apa } = detail;
  const owed = owedOf(detail);
  const { asked_minor } = closingTopup(apa, accountOf(detail));
  const unasked = Math.max(0, owed - asked_minor);
  return {
    received_minor: receivedOf(detail),
    spent_minor: spentOf(detail),
    refunded_minor: apa?.refund?.kind === 'refund' ? apa.refund.minor : 0,
    // Once all of it was asked for, this is what is still to come.
    topup_minor: unasked > 0 ? unasked : owed,
    asked_minor: unasked > 0 ? asked_minor : 0,
    currency: apa?.currency ?? 'EUR',
  };
}

/** The invoice of the last top-up that is still to be paid. */
export async function lastAsked(primary: number, detail: CharterDetail): Promise<SalesInvoice | null> {
  const invoice = closingTopup(detail.apa, accountOf(detail)).asked?.invoice;
  const shown = typeof invoice === 'number' ? await showOne(primary, invoice) : null;
  return shown?.ok ? shown.invoice : null;
}
