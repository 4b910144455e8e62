/** Money of another currency is never added to the company's euros, whatever an operation answers. */
import { expect, test } from 'vitest';
import { upsertTransactions } from '#core/ledger/transactions';
import { range } from '#shared/collections';
import { isRecord, text } from '#shared/values';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { soundCalls } from '#testing/junk/calls';
import { outcomeOf, targetsOf } from '#testing/junk/faults';
import { startWholeWorld } from '#testing/junk/world';
import { READS } from '#testing/operation-rights';
import { AURELIA } from '#testing/sync-log';
import { operationTables } from './operations';

/** Sums that no other figure comes to. */
const FOREIGN = { USD: 123_457, JPY: 7_654_321 };
const CURRENCIES = ['USD', 'JPY'] as const;

/**
 * Only operations listed as reads are called, since every one of them runs both before and after
 * the foreign money comes in.
 */
const targets = operationTables()
  .flatMap(targetsOf)
  .filter(({ name }) => READS.includes(name));

interface Figure {
  value: number;
  /** That of the nearest record that names one, or the figure's own name. */
  currency: string;
}

/**
 * Yields every number within an answer with the path to it. An object that names no currency
 * passes on the one it was given, and a field called USD or JPY sets its own. Byte arrays are
 * passed over, or each byte would count as a figure.
 */
function* figuresIn(value: unknown, path: string, currency = ''): Generator<[path: string, Figure]> {
  if (typeof value === 'number') yield [path, { value, currency }];
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return;
  const own = isRecord(value) ? text(value.currency ?? value.code ?? value.c) : '';
  for (const [name, field] of Object.entries(value)) {
    yield* figuresIn(field, `${path}.${name}`, name in FOREIGN ? name : own || currency);
  }
}

/** What a figure grew by, as so many times each foreign sum; null when it is none of that. */
function foreignIn(growth: number): Record<keyof typeof FOREIGN, number> | null {
  // Tries the growth as it stands and as hundredths, with three times the yen at most either way.
  // A growth of 7,777,778 is one of each sum, and 12,345,700 is the dollars once, in hundredths.
  for (const scale of [1, 100]) {
    for (const JPY of range(7).map((times) => times - 3)) {
      const USD = (growth / scale - JPY * FOREIGN.JPY) / FOREIGN.USD;
      // The division can leave a tiny remainder, so a near-whole number will do.
      const isWhole = Math.abs(USD - Math.round(USD)) < 1e-7 && Math.abs(USD) < 4;
      if (isWhole && (JPY !== 0 || Math.round(USD) !== 0)) return { USD: Math.round(USD), JPY };
    }
  }
  return null;
}

test('dollars and yen are added to nothing but dollars and yen', async () => {
  const { core, soundEach } = await startWholeWorld();
  const { bridge, clock, mcId, sandbox } = core;
  // The key joins the operation, the place of its argument list and the path within the answer, so
  // that a figure can be found again in the second round. Calls that give no value are left out.
  async function figures(): Promise<Map<string, Figure>> {
    const found = new Map<string, Figure>();
    for (const { name, handler, parameters } of targets) {
      for (const [place, args] of soundCalls(parameters, soundEach).entries()) {
        const outcome = await outcomeOf(core, handler, args);
        if (!('value' in outcome)) continue;
        for (const [path, figure] of figuresIn(outcome.value, `${name}#${place}`)) found.set(path, figure);
      }
    }
    return found;
  }
  // Has to be taken before the loop below, as the test judges growth and not the figures
  // themselves.
  const before = await figures();

  for (const currency of CURRENCIES) {
    const amount = FOREIGN[currency];
    const date = '2026-06-10';
    upsertTransactions(mcId, [
      bankTransaction({ id: `${currency}-out`, amount: -amount, currency, date, partnerName: `${currency} yard` }),
      bankTransaction({ id: `${currency}-in`, amount, currency, direction: 'in', date, partnerName: 'Guest' }),
    ]);
    addDocument(mcId, { total: amount, currency, invoice_number: currency });
    // The bill and the cash book take the sum in hundredths, which is why foreignIn also tries
    // that scale.
    const money = { amount: String(amount * 100), currency, issue_date: date, due: '2026-06-20' };
    sandbox.network.bills.create(AURELIA, { source: { channel: 'api' }, money, payee: { name: 'Yard' } }, null);
    sandbox.network.cashBook.open(AURELIA, { currency, opening_minor: amount * 100 });
  }
  // The bills and cash books were made on the sandbox's network, so a sync comes before the
  // figures are read again.
  await clock.run(bridge.syncLogNow(null));
  await bridge.complianceRecompute(mcId);

  const mixed: string[] = [];
  for (const [path, { value, currency }] of await figures()) {
    // A path that was not there before counts from 0. Growth by dollars is fine in a figure marked
    // USD, but is listed in one marked EUR or with no currency.
    const added = foreignIn(value - (before.get(path)?.value ?? 0));
    if (added && CURRENCIES.some((each) => added[each] !== 0 && each !== currency)) mixed.push(`${path}: ${value}`);
  }
  expect(mixed).toEqual([]);
});
