import { expect, test } from 'vitest';
import { type BankConnection, bankChips, chipActions } from './bank-chips';
import { buildRowMaps, countWords, ledgerRead } from './ledger-rows';
import { planRefreshAll, refreshAllSerial, refreshAllToast } from './refresh-all';

/**
 * The rights most cases start from; a case spreads its own changes over them.
 */
const HOLDER = { mayHold: true, readOnly: false, canEdit: false, lit: null };

/**
 * A connected primary bank with nothing special about it. The changes are spread last, so a case
 * names only what matters to it.
 */
function connection(changes: Partial<BankConnection>): BankConnection {
  const quiet = { totals: {}, ledgerAt: null, lease: null, droppable: false, ownership: null, savedLogin: null };
  return { mcId: 1, kind: 'tolvik', label: 'Aurora', primary: true, state: 'connected', ...quiet, ...changes };
}

test('chips tell two connections of one bank apart, and only a holder sees the holder check', () => {
  const connections = [
    connection({ kind: 'wise', label: 'Wise EUR', ownership: 'mismatch' }),
    connection({ kind: 'wise', label: 'Wise USD', ownership: 'mismatch', state: 'setup' }),
    connection({ state: 'signin', savedLogin: 'active' }),
  ];
  // toMatchObject compares just the fields given here. The two connections of one kind go by their
  // labels, while the third, alone of its kind, goes by the bank's name instead of "Aurora".
  expect(bankChips(connections, HOLDER)).toMatchObject([
    { name: 'Wise EUR', dot: 'ok', ownershipTag: { tone: 'bad' } },
    { name: 'Wise USD', dot: 'off', ownershipTag: null },
    { name: 'Tolvik', dot: 'warn', stateWord: 'Not live — sign in with a code', codeLogin: true },
  ]);
  for (const chip of bankChips(connections, { ...HOLDER, mayHold: false })) {
    expect(chip).toMatchObject({ viewOnly: true, ownershipTag: null, codeLogin: false });
  }
});

// Each row gives changes to the connection, changes to the rights, and the expected actions. They
// are joined with spaces, so their order is checked too, and an empty text means no action at all.
test.each<[Partial<BankConnection>, object, string]>([
  [{}, { canEdit: true }, 'refresh statement edit disconnect'],
  [{ state: 'signin', savedLogin: 'reenter' }, {}, 'signin statement forget-login disconnect'],
  [{ state: 'disconnected', savedLogin: 'active' }, {}, 'signin-code statement forget-login'],
  [{ kind: 'wise', state: 'signin', savedLogin: 'active' }, {}, 'authorise statement disconnect'],
  [{ kind: 'revolut', state: 'setup', droppable: true }, {}, 'connect statement remove'],
  [{}, { mayHold: false }, 'statement'],
  [{}, { readOnly: true }, ''],
])('a chip of %j with %j offers "%s"', (changes, rights, actions) => {
  expect(chipActions(connection(changes), { ...HOLDER, ...rights }).join(' ')).toBe(actions);
});

test('refreshing all banks starts with the primary and stops at the first failure', async () => {
  // Banks 4, 5 and 6 each have one reason to be skipped. That leaves 2, 1, 3 to ask, with the
  // primary, 2, in front.
  const plan = planRefreshAll([1, 2, 3, 4, 5, 6], 2, (id) => ({
    signedIn: id !== 4,
    heldElsewhere: id === 5,
    asksToWait: id === 6,
  }));
  const failingWith = (sentence: string) =>
    refreshAllSerial(plan, async (id) => {
      // Bank 2 has answered by then; the failure of 1 ends the run, so 3 is reported as not asked.
      if (id === 1) throw new Error(sentence);
    });
  const nameOf = (id: number) => `B${id}`;
  expect(refreshAllToast(await failingWith('Bank session expired — reconnect to continue.'), nameOf)).toBe(
    'Asked B2 · B1 needs you to sign in again — B3 not asked · B4 not signed in · B5 connected on another Mac · B6 asked Tolvik to wait',
  );
  // An error without a message gets a general sentence and does not count as a sign-in problem,
  // unlike the expired session above.
  expect((await failingWith('')).failed).toEqual({ id: 1, error: 'The bank did not answer', auth: false });
  const nothing = await refreshAllSerial({ ask: [], skipped: [] }, async () => {});
  expect(refreshAllToast(nothing, nameOf)).toBe('Nothing to ask — no bank is signed in here');
});

test('the count of lines names the bank, and of how many they are once they are filtered', () => {
  const counts = { shown: 1, total: 1200, loaded: 50, filtering: false };
  expect(countWords({ ...counts, multi: true })).toBe('1,200 lines · all banks');
  // The bank's name replaces "all banks" when one is given.
  expect(countWords({ ...counts, filtering: true, multi: true, bankName: 'Wise' })).toBe('1 of 50 lines · Wise');
  expect(countWords({ ...counts, filtering: true, loaded: 1 })).toBe('1 line');
});

test('a picked card narrows a company’s ledger to its bank', () => {
  const company = { ids: [1, 2], company: 1, bank: null };
  const pick = { cardLast4: '4242' };
  // The request still goes out under company id 1; only bankMc narrows it to bank 2.
  expect(ledgerRead(company, null, 2, pick)).toEqual({ id: 1, company: true, filter: { ...pick, bankMc: 2 } });
  expect(ledgerRead(company, {}, 2, null)).toEqual({ id: 1, company: true });
  expect(ledgerRead({ ids: [3], company: 3, bank: 3 }, null, 3, pick)).toEqual({ id: 3, company: false, filter: pick });
});

test('setting one bank’s rows leaves the others', () => {
  const rows = buildRowMaps<string>();
  rows.set(1, { a: 'old' });
  rows.set(11, { a: 'other' });
  // Setting replaces, not merges: 1:a is gone afterwards, which leaves two rows in all.
  rows.set(1, { b: 'new' });
  expect([rows.has('1:a'), rows.get('1:b'), rows.get('11:a'), rows.size]).toEqual([false, 'new', 'other', 2]);
});
