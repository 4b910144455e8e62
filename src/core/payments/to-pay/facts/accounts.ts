/** The accounts from which the company's bills can be paid. */
import { paymentSources } from '#core/bank/entity';
import { accessOf } from '#core/identity/access';
import { nowIso } from '#shared/clock';
import { toCents } from '#shared/money';
import { sendsPayments } from '#shared/payment-draft';
import { joinPresent } from '#shared/text';
import type { PayFromAccount } from '../records';

const CURRENCY_MARK = /\s*\((EUR|USD|GBP|CHF)\)\s*$/;

/** The primary bank's first. None when they cannot be read. */
export async function payFromAccounts(primary: number): Promise<PayFromAccount[]> {
  const sources = await paymentSources(primary).catch(() => []);
  const company = accessOf(primary)?.companyName || 'This company';
  const at = nowIso();
  return sources.filter(sendsPayments).flatMap(({ mcId, bankName, accounts }) =>
    accounts.map(({ number, name = '', currency, amount, readAt }) => {
      // Banks often give their first account the same name.
      const bank = (sources.length > 1 || !name) && bankName;
      return {
        mc: mcId,
        number,
        label: `${joinPresent([company, bank, name.replace(CURRENCY_MARK, '')])} (${currency})`,
        iban: /^[A-Z]{2}\d{2}/.test(number) ? number : null,
        currency,
        balanceMinor: Number.isFinite(amount) ? toCents(amount) : null,
        at: readAt ?? at,
        apa: /\bapa\b/i.test(name),
      };
    }),
  );
}
