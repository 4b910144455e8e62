/** The demo companies' accounts and cards at the maker's bank. */
import type { NewAccount, NewCard } from '#sandbox/portal/records';
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName } from '../people';

/**
 * `number` ties rows to an account: `Book.add` writes it on each entry and `entriesOf` selects by
 * it, so two accounts of a company must not share one. There is no amount here because `openBank`
 * takes the balance from `statementOf`. That picks the opening balance from the reserve: with a
 * reserve of 4,000 and a lowest running change of -1,250.40, it opens at 5,251 and never falls
 * below 4,000.60.
 */
export interface DemoAccount extends Omit<NewAccount, 'amount'> {
  /**
   * The counterparty account that `Book.send` writes when a transfer carries papers; funding
   * without papers shows `number` instead.
   */
  iban: string;
  /** What the account never falls below. */
  reserve: number;
}

/** The bank names an account after its holder, until a holder of several gives each a name. */
export const ACCOUNTS = {
  aurelia: {
    main: {
      number: '41172093',
      iban: 'MT14TLVK22010000000000041172093',
      name: 'Operating EUR',
      currency: 'EUR',
      reserve: 120_000,
      master: true,
    },
    dollars: {
      number: '41286514',
      iban: 'MT97TLVK22010000000000041286514',
      name: 'Charter USD',
      currency: 'USD',
      reserve: 18_000,
    },
    pounds: {
      number: '41390827',
      iban: 'MT41TLVK22010000000000041390827',
      name: 'Insurance GBP',
      currency: 'GBP',
      reserve: 4_000,
    },
    /** The charterers' money. */
    advances: {
      number: '41498360',
      iban: 'MT54TLVK22010000000000041498360',
      name: 'APA',
      currency: 'EUR',
      reserve: 26_500,
    },
  },
  boreas: {
    main: {
      number: '42153678',
      iban: 'MT44TLVK22010000000000042153678',
      name: 'Operating EUR',
      currency: 'EUR',
      reserve: 45_000,
      master: true,
    },
    refit: {
      number: '42264981',
      iban: 'MT20TLVK22010000000000042264981',
      name: 'Refit reserve',
      currency: 'EUR',
      reserve: 60_000,
    },
  },
  holding: {
    main: {
      number: '43107456',
      iban: 'MT83TLVK22010000000000043107456',
      name: `${DEMO_COMPANIES.holding.name} EUR`,
      currency: 'EUR',
      reserve: 750_000,
      master: true,
    },
  },
  management: {
    main: {
      number: '44138762',
      iban: 'MT29TLVK22010000000000044138762',
      name: `${DEMO_COMPANIES.management.name} EUR`,
      currency: 'EUR',
      reserve: 38_000,
      master: true,
    },
  },
  personal: {
    main: {
      number: '45119035',
      iban: 'MT78TLVK22010000000000045119035',
      name: `${DEMO_COMPANIES.personal.name} EUR`,
      currency: 'EUR',
      reserve: 420_000,
      master: true,
    },
  },
  supplier: {
    main: {
      number: '46120874',
      iban: 'MT39TLVK22010000000000046120874',
      name: `${DEMO_COMPANIES.supplier.name} EUR`,
      currency: 'EUR',
      reserve: 26_000,
      master: true,
    },
  },
} satisfies Record<DemoCompanyName, Record<string, DemoAccount>>;

/**
 * `Book.buy` copies `last4` to the row of a purchase, which is what links the two. A company
 * without cards still needs its empty entry, as `satisfies` demands every company, while it keeps
 * the exact keys, so that a misspelt card name fails to compile.
 */
export const CARDS = {
  aurelia: {
    captain: { name: DEMO_PEOPLE.captain.name, last4: '4417', currency: 'EUR', scheme: 'Visa' },
    stewardess: { name: DEMO_PEOPLE.crew.name, last4: '8206', currency: 'EUR', scheme: 'Mastercard' },
    tender: { name: 'Luka Peric', last4: '5531', currency: 'EUR', scheme: 'Visa', balance: 1_250, blocked: true },
  },
  boreas: { captain: { name: 'Freya Lindqvist', last4: '7364', currency: 'EUR', scheme: 'Visa' } },
  holding: {},
  management: { manager: { name: DEMO_PEOPLE.manager.name, last4: '2958', currency: 'EUR', scheme: 'Mastercard' } },
  personal: { owner: { name: DEMO_PEOPLE.owner.name, last4: '6072', currency: 'EUR', scheme: 'Visa' } },
  supplier: {},
} satisfies Record<DemoCompanyName, Record<string, NewCard>>;
