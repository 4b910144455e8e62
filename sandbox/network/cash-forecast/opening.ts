/** The operating account: as a device last read it from the bank, and what the service has heard of since. */
import type { OperatingNow } from '#shared/cash/forecast';
import type { CashRules } from '#shared/company/rules';
import { DAY_MS } from '#shared/days';
import { toCents } from '#shared/money';
import { compareText } from '#shared/text';
import { numberOr, record, text } from '#shared/values';
import type { Network } from '../network';
import { refuse } from '../refusals';

/**
 * Finds the operating account and carries its last read balance forward to now. operatingAccount
 * picks the account, billsPaidSince lists bank payments the reading can't have seen, and openingOf
 * takes them off one by one. The result has two views of the same balance: the forecast's starting
 * point and the list of movements behind it.
 */
const STALE_AFTER_MS = 3 * DAY_MS;

type Movement = Omit<OperatingNow['movements'][number], 'balance_after_minor'>;

/** The bank's main account where there is one; never the charterers' or the reserve's. */
export function operatingAccount(network: Network, companyUid: string, currency: string, rules: CashRules) {
  const [reserve] = network.log.states(companyUid, 'rec.reserve').values();
  const accounts = [...network.log.states(companyUid, 'account')]
    .filter(([ref]) => !rules.apa_accounts.includes(ref) && ref !== reserve?.account)
    .filter(([, state]) => state.currency === currency)
    .map(([ref, { account, number, as_of }]) => {
      const { name, amount, master } = record(account);
      const minor = toCents(numberOr(amount, 0));
      return { ref, name: text(name) || text(number), minor, at: text(as_of), isMain: master === true };
    });
  // The order matters: the main account wins, then the first one left after the filters, and a
  // company with neither is refused.
  return accounts.find(({ isMain }) => isMain) ?? accounts[0] ?? refuse(409, 2926, '');
}

/** Bills that were paid by bank after the reading, and whose bank line has not come. */
function billsPaidSince(network: Network, companyUid: string, currency: string, readAt: string): Movement[] {
  return [...network.log.states(companyUid, 'bill')].flatMap(([object, bill]) => {
    const [payment, money] = [record(bill.payment), record(bill.money)];
    const at = text(payment.paid_at);
    // A payment that has its bank line is left out, so that it isn't taken off twice.
    const isUnseen = bill.state === 'paid' && payment.method === 'bank' && !payment.txn;
    // The negated comparison also drops a bill whose payment time can't be parsed, because a
    // comparison with NaN is false.
    if (!isUnseen || money.currency !== currency || !(Date.parse(at) > Date.parse(readAt))) return [];
    const what = text(record(bill.payee).name);
    const ref = text(money.reference) || null;
    return { at, what, ref, amount_minor: -numberOr(money.amount, 0), kind: 'bill', object };
  });
}

export function openingOf(network: Network, companyUid: string, currency: string, rules: CashRules) {
  const { ref, name, minor, at } = operatingAccount(network, companyUid, currency, rules);
  // The movements must be sorted before this sum runs through them. From 10,000, payments of 3,000
  // and then 2,000 leave 7,000 and 5,000, and since_read_minor is -5,000.
  let balance = minor;
  const movements = billsPaidSince(network, companyUid, currency, at)
    .sort((one, other) => compareText(one.at, other.at))
    .map((movement) => {
      balance += movement.amount_minor;
      return { ...movement, balance_after_minor: balance };
    });
  return {
    opening: {
      minor: balance,
      accounts: [{ ref, name, minor, currency, at, role: 'operating' }],
      at,
      stale: network.now() - Date.parse(at) > STALE_AFTER_MS,
      operating: { ref, name },
      since_read_minor: balance - minor,
    },
    operating_now: {
      ref,
      name,
      read: { minor, at },
      movements,
      balance_minor: balance,
      at: movements.at(-1)?.at ?? at,
    },
  };
}
