/*
 * Checks the rules behind the payment sheet on plain objects: how typed amounts are read, which
 * bank and account pay, when two drafts are the same payment, and what the review and the lookups
 * say. Form values become a draft through `draftOf`, and `textsOfDraft` turns a draft back into
 * form texts, so some cases run the whole round trip. The fixtures are shared between tests; a
 * case spreads them into a new object and never changes them.
 */
import { expect, test } from 'vitest';
import type { PaymentSource } from '#core/bank/entity';
import { now, nowIso } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { destinationOf } from '../approval-cards/words';
import { factsOf } from './confirm/facts';
import { typedAmountHint, typedAmountMatches } from './confirm/typed-amount';
import {
  bankHolding,
  currencyWith,
  draftOf,
  type FormValues,
  findAcct,
  paysSame,
  pickPayBank,
  seedOf,
  textsOfDraft,
} from './form/model';
import { directoryReading, ibanLookupFills } from './lookups/words';

/**
 * Both accounts carry the same number, since `USD` spreads `EUR`. A search by number alone is
 * therefore ambiguous, and the id or the currency has to decide.
 */
const EUR = { id: '1', number: 'MT01 0001', name: 'Operating', currency: 'EUR', amount: 900 };
const USD = { ...EUR, id: '2', name: 'Charter', currency: 'USD', amount: 50 };
const GERMAN_IBAN = 'DE89370400440532013000';
/**
 * No fixture has an account numbered `closed`, so a case that needs a match must override
 * `fromAccount`.
 */
const DRAFT = { type: 'sepa', fromAccount: 'closed', amount: 10, currency: 'USD' } as const;

/**
 * `facts` is spread last, so an override wins over the defaults: a connected bank that can pay by
 * SEPA from one EUR account.
 */
function bank(mcId: number, facts: Partial<PaymentSource> = {}): PaymentSource {
  const paying = { paymentTypes: ['sepa'], paymentAuth: 'otp', paidAt: null } as const;
  return {
    mcId,
    kind: 'tolvik',
    bankName: 'Tolvik',
    primary: false,
    state: 'connected',
    accounts: [EUR],
    ...paying,
    ...facts,
  };
}

test('an amount matches to the cent, and the hint says how another one reads', () => {
  // 0.1 + 0.2 is 0.30000000000000004 in floating point, so a strict comparison with 0.3 would
  // refuse a correct entry.
  expect(typedAmountMatches('0,30', 0.1 + 0.2, 'EUR')).toBe(true);
  expect([' ', 'ten', '1.500', '1,5'].map((typed) => typedAmountHint(typed, 1.5, 'EUR', 'Send'))).toEqual([
    '',
    'Type the amount in figures, for example €1.50.',
    'That reads as €1,500.00 — this payment is €1.50.',
    'That is the amount — press Send.',
  ]);
});

test('the paying bank is the one asked for, else one that can pay in the currency, else the one on screen', () => {
  const banks = [
    bank(1, { primary: true }),
    bank(2, { accounts: [USD], state: 'signin' }),
    bank(3, { accounts: [USD] }),
    bank(4, { accounts: [USD], paymentTypes: [] }),
  ];
  // Bank 2 was asked for, and that outweighs both its pending sign-in and its lack of a EUR
  // account.
  expect(pickPayBank(banks, 1, 2, 'EUR')).toBe(2);
  // No bank 99 exists, so the currency decides, in either case of letters. Bank 2 waits for
  // sign-in and bank 4 has no payment types, which leaves 3.
  expect(pickPayBank(banks, 1, 99, 'usd')).toBe(3);
  expect(pickPayBank(banks, 2, null, 'GBP')).toBe(2);
  expect(pickPayBank(banks, 4)).toBe(1);
  // With no banks at all, the id on screen comes back unchanged.
  expect(pickPayBank([], 7)).toBe(7);
  expect(pickPayBank([bank(1, { state: 'disconnected' }), bank(2, { state: 'signin' })], 1, null, 'EUR')).toBe(2);
  const other = bank(5, { accounts: [{ ...EUR, number: 'MT05 0001' }] });
  expect(bankHolding([...banks, other], { ...DRAFT, fromAccount: 'MT05 0001' })).toBe(5);
  expect(bankHolding(banks, DRAFT)).toBeUndefined();
});

test('accounts that share a number are told apart, and a recorded payment never moves to another', () => {
  expect(findAcct([EUR, USD], { fromAccount: EUR.number, currency: 'USD' })).toBe(USD);
  // The id outranks the currency, and the number 1 matches the stored string `'1'`.
  expect(findAcct([EUR, USD], { fromAccount: EUR.number, fromAccountId: 1, currency: 'USD' })).toBe(EUR);
  expect(seedOf([EUR, USD], DRAFT, false)).toMatchObject({ fromAccount: USD.number, fromAccountId: '2' });
  // With the last argument true, the unknown account stays as recorded and gets no id, where the
  // line above moves to the USD account.
  expect(seedOf([EUR, USD], DRAFT, true)).toMatchObject({ fromAccount: 'closed', fromAccountId: null });
});

// The account changes from EUR to USD. With an amount of 100 standing, following the account would
// turn 100 euros into 100 dollars.
test.each([
  ['of the account before', '', 'EUR', 'USD'],
  ['typed by hand', '', 'GBP', 'GBP'],
  ['in which an amount stands', '100', 'EUR', 'EUR'],
])('once another account is chosen, a currency %s becomes its own, or stays', (_, amount, currency, expected) => {
  expect(currencyWith({ amount, currency }, EUR, USD)).toBe(expected);
});

// Name or IBAN may change alone, but not both. `Sending` relies on this: once the draft no longer
// pays the same, the earlier payments the person was told of are not passed on.
test.each([
  ['a corrected account', { beneficiaryIban: GERMAN_IBAN }, true],
  ['the name in other words', { beneficiaryName: 'Gozo Market' }, true],
  ['another payee', { beneficiaryName: 'Port Vauban', beneficiaryIban: GERMAN_IBAN }, false],
  ['another invoice of the same payee', { sourceInvoiceId: 2 }, false],
])('a sheet with %s pays what it was opened for: %o, %s', (_, changes, expected) => {
  const beneficiaryIban = 'MT78 HRBR 2201 3000 0000 4001 8823 761';
  const opened = { ...DRAFT, beneficiaryName: 'Gozo Market Ltd', beneficiaryIban, sourceInvoiceId: 1 };
  expect(paysSame({ ...opened, beneficiaryIban: beneficiaryIban.replaceAll(' ', ''), ...changes }, opened)).toBe(
    expected,
  );
});

test('the review says whose money it is, that an own move goes at once, and no IBAN to which it does not go', () => {
  const draft = {
    ...DRAFT,
    type: 'internal',
    fromAccount: USD.number,
    toAccount: '77',
    beneficiaryIban: 'DE89',
  } as const;
  // `isSentInBankApp` goes in as true and must come out false, because the draft is internal.
  const bankOf = { company: 'Aurelia Ltd', source: undefined, accounts: [EUR, USD], isSentInBankApp: true };
  expect(factsOf(draft, bankOf)).toMatchObject({
    isSentInBankApp: false,
    to: 'Account 77',
    account: null,
    from: 'Aurelia Ltd · Tolvik USD ···· 0001 · US$50.00 now',
  });
});

test('the review tells the balance that the sheet has just read, and says how old another is', () => {
  const draft = { ...DRAFT, fromAccount: EUR.number, currency: 'EUR' } as const;
  const stored = bank(1, { accounts: [{ ...EUR, amount: 94_000 }] });
  // The stored balance is 94,000 and the freshly read one 1,100, so the result shows which of the
  // two was used.
  const from = (readAt: string, paidAt: string | null = null) =>
    factsOf(draft, {
      source: { ...stored, paidAt },
      accounts: [{ ...EUR, amount: 1100, readAt }],
      isSentInBankApp: false,
    }).from;
  expect(from(nowIso())).toContain('€1,100.00 now');
  const minuteAgo = new Date(now() - MINUTE_MS).toISOString();
  expect(from(minuteAgo, minuteAgo)).toContain('now');
  // The same reading, a minute old, loses its "now" once a payment was made after it.
  expect(from(minuteAgo, nowIso()), 'paid from since').toMatch(/€1,100\.00 on .+ \d\d:\d\d/);
  expect(from('2026-10-01T12:00:00Z')).toMatch(/€1,100\.00 on Thu 1 Oct/);
});

const FORM: FormValues = {
  type: 'sepa',
  from: EUR,
  into: USD,
  card: '',
  frequency: 'monthly',
  start: '',
  end: '',
  uid: '',
  name: 'Zammit',
  iban: 'de89',
  bic: '',
  bank: '',
  address: '',
  city: '',
  zip: '',
  recipient: '77',
  amount: '10',
  currency: 'eur',
  reference: '',
};

// The currency's decimals settle a lone dot: `1.005` is 1005 in EUR but 1.005 in KWD, which has
// three. Text that fits neither reading gives 0, and the sheet stops at a zero amount.
test.each([
  ['12,50', 'EUR', 12.5],
  ['1.250,5', 'EUR', 1250.5],
  ['1.005', 'EUR', 1005],
  ['1.005', 'KWD', 1.005],
  ['0.500', 'EUR', 0],
  ['12.3456', 'EUR', 0],
  ['1,200.500', 'KWD', 1200.5],
  ['$100', 'EUR', 0],
  ['100.5', 'JPY', 0],
])('%s %s is reviewed and sent as one and the same amount', (amount, currency, sent) => {
  expect(draftOf({ ...FORM, amount, currency }).amount).toBe(sent);
});

// Written out as `12.346`, the first amount would come back as 12,346 euros, so it has to be
// rounded to cents on the way.
test.each([
  [12.346, 'EUR', 12.35],
  [1.5, 'KWD', 1.5],
  [1500, 'JPY', 1500],
])('%s %s from an invoice is not read back as thousands', (amount, currency, sent) => {
  expect(draftOf({ ...FORM, ...textsOfDraft({ ...DRAFT, amount, currency }) }).amount).toBe(sent);
});

test('the lines of a payee’s address do not run together', () => {
  const beneficiaryAddress = '4 Harbour Terrace\nFalmouth TR11 2AN';
  expect(textsOfDraft({ ...DRAFT, beneficiaryAddress }).address).toBe('4 Harbour Terrace, Falmouth TR11 2AN');
});

test('a payee left in the hidden fields is neither recorded nor shown to the owner', () => {
  expect(draftOf(FORM)).toMatchObject({ beneficiaryName: 'Zammit', beneficiaryIban: 'DE89', toAccount: null });
  // Searching the serialised draft finds a leftover payee in whichever field it hides.
  expect(JSON.stringify(draftOf({ ...FORM, type: 'internal' }))).not.toMatch(/Zammit|DE89/);
  const asked = { beneficiaryName: 'Zammit', beneficiaryIban: 'DE89', toAccount: '77', reference: null };
  expect(destinationOf({ ...asked, paymentType: 'internal' })).toEqual({
    payee: 'Transfer within the bank',
    account: 'Account 77',
  });
});

test('no street of a payee is joined with the city of their bank', () => {
  const ofBank = {
    bankName: 'Bank',
    bic: 'BANKDEFF',
    bankAddress: 'Kaiserplatz 1',
    city: 'Frankfurt',
    zipCode: '60311',
  };
  const country = { countryId: 1, countryName: 'Germany', countryIso: 'DE' };
  const info = { ...ofBank, ...country, supportedSystems: [], isInternalRecipient: false };
  const filled = (address: string) => ibanLookupFills({ bank: '', bic: '', address, city: '', zip: '' }, info, false);
  expect(filled('')).toMatchObject({ bank: 'Bank', address: 'Kaiserplatz 1', city: 'Frankfurt', zip: '60311' });
  // `toEqual` also fails on extra keys, so this proves city and zip are left out. One typed street
  // drops the bank's whole address, while bank and BIC are still filled.
  expect(filled('Quai 7')).toEqual({ bank: 'Bank', bic: 'BANKDEFF' });
});

test('the directory gives the account in the currency, or says that there is none', () => {
  const accounts = [
    { iban: 'MT110000', currency: 'eur' },
    { iban: 'MT220000', currency: 'usd' },
  ];
  const answer = { found: true, source: 'directory', tolvikUid: '', holderName: 'Meridian', accounts } as const;
  // This account has no BIC or bank name, and the empty strings clear what an earlier payee left
  // in those fields.
  expect(directoryReading(answer, 'USD').fills).toMatchObject({ iban: 'MT220000', bic: '', bank: '' });
  // Without a GBP account the first one is offered, and the note says so.
  expect(directoryReading(answer, 'GBP').note.text).toContain('MT11 0000 · 2 accounts published, none in GBP');
});
