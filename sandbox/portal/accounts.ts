/** The profile, the accounts and their transactions. */
import { PARTNER_PORTAL_HOST } from '#shared/addresses';
import { type Api, type ApiContext, found, money, refuse } from './api';
import type { Holder } from './holder';
import type { Account } from './records';
import { describeRow, pageOf } from './rows';

/**
 * The bank details in funding instructions. The host that the holder belongs to decides which of
 * the two is used.
 */
const MAKER_BANK = { swift_id: 'TLVKMTM1', bank_name: 'Tolvik', bank_address: '4 Quay Street, Valletta' };
const PARTNER_BANK = { swift_id: 'CRVNMTM1', bank_name: 'Corvane Money', bank_address: '18 Strand Road, Sliema' };

/**
 * Also used for a card's linked accounts, so both places show an account alike. master is sent as
 * false when the record lacks it, and the balance becomes an amount with two decimals.
 */
export function describeAccount({ id, number, name, currency, amount, iban, master = false }: Account) {
  return { id, number, name, iban, master, balance: money(amount, currency) };
}

/**
 * The profile in the path must be the signed-in holder's own. The path gives a string and the
 * state a number, hence the String call. refuse throws, so callers get a Holder or never continue.
 */
function ownerOfProfile({ req, var: { holder } }: ApiContext): Holder {
  return req.param('profile') === String(holder.state.profileId)
    ? holder
    : refuse(403, 'FORBIDDEN', 'Not your profile');
}

/**
 * Searches the holder's own accounts after the profile check, so a foreign profile gives 403 and
 * an unknown number 404.
 */
function accountOf(context: ApiContext): Account {
  const { accounts } = ownerOfProfile(context).state;
  return found(
    accounts.find(({ number }) => number === context.req.param('number')),
    'Account',
  );
}

export function accountRoutes(api: Api): void {
  api.get('/v3/profile', (context) => {
    const { profileId, profile } = context.var.holder.state;
    return context.json({ profileId, ...profile });
  });

  api.get('/:profile/customer_accounts', (context) =>
    context.json({ customer_accounts: ownerOfProfile(context).state.accounts.map(describeAccount) }),
  );

  api.get('/:profile/customer_accounts/:number/funding_instructions', (context) => {
    const { iban, number, currency } = accountOf(context);
    const { host, profile } = context.var.holder.state;
    // Accounts in euro get an empty list of hints; any other currency gets the one about the
    // intermediary.
    const hints = currency === 'EUR' ? [] : [{ hint_message: 'Intermediary SWIFT: NRTHGB2L' }];
    // An account without an IBAN shows its account number in the iban field.
    const instruction = {
      iban: iban ?? number,
      currency_code: currency,
      ...(host === PARTNER_PORTAL_HOST ? PARTNER_BANK : MAKER_BANK),
      bank_country: 'Malta',
      beneficiary_name: profile.companyName,
      bank_account_hint_messages: hints,
    };
    return context.json({ bank_funding_instructions: [instruction] });
  });

  // accountOf runs first, so an unknown account is answered with 404 and not with an empty page.
  api.get('/:profile/customer_accounts/v2/:number/payments', (context) => {
    const { number } = accountOf(context);
    const { rows, counts } = pageOf(context, (row) => row.account === number);
    return context.json({ account_payments: rows, page: counts });
  });

  // Must stay registered ahead of the route with :id. Hono tries routes in the order they were
  // added, and "v2" would otherwise be taken for a transaction's id.
  api.get('/transactions/v2', (context) => {
    const { rows, counts } = pageOf(context);
    return context.json({ transfers: rows, page: counts });
  });

  api.get('/transactions/:id', (context) => {
    const { holder } = context.var;
    const row = holder.state.rows.find(({ id }) => String(id) === context.req.param('id'));
    return context.json(describeRow(holder, found(row, 'Transaction')));
  });
}
