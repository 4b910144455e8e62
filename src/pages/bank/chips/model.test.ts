/*
 * Checks the chips' names, tags and menu actions against connections made from one healthy
 * default. Each case states only how it departs from that default and from HOLDER, the rights of a
 * person who may act on the bank. The first test paints the same banks with and without those
 * rights, and the table pins the actions and their order.
 */
import { expect, test } from 'vitest';
import { type BankConnection, bankChips, chipActions } from './model';

/**
 * Serves both functions: bankChips takes lit from it and chipActions takes canEdit.
 */
const HOLDER = { mayHold: true, readOnly: false, canEdit: false, lit: null };

function connection(changes: Partial<BankConnection>): BankConnection {
  const quiet = { totals: {}, ledgerAt: null, lease: null, droppable: false, ownership: null, savedLogin: null };
  // The changes are spread last so that they win over the defaults.
  return { mcId: 1, kind: 'tolvik', label: 'Aurora', primary: true, state: 'connected', ...quiet, ...changes };
}

test('chips tell two connections of one bank apart, and only a holder sees the holder check', () => {
  const connections = [
    connection({ kind: 'wise', label: 'Wise EUR', ownership: 'mismatch' }),
    connection({ kind: 'wise', label: 'Wise USD', ownership: 'mismatch', state: 'setup' }),
    connection({ state: 'signin', savedLogin: 'active' }),
  ];
  // Two Wise banks share a name and fall back to their labels, while the single Tolvik bank does
  // not show its label. The second mismatch has no tag because that bank is still in set-up.
  expect(bankChips(connections, HOLDER)).toMatchObject([
    { name: 'Wise EUR', dot: 'ok', ownershipTag: { tone: 'bad' } },
    { name: 'Wise USD', dot: 'off', ownershipTag: null },
    { name: 'Tolvik', dot: 'warn', stateWord: 'Not live — sign in with a code', codeLogin: true },
  ]);
  for (const chip of bankChips(connections, { ...HOLDER, mayHold: false })) {
    expect(chip).toMatchObject({ viewOnly: true, ownershipTag: null, codeLogin: false });
  }
});

test.each<[Partial<BankConnection>, object, string]>([
  [{}, { canEdit: true }, 'refresh statement edit disconnect'],
  [{ state: 'signin', savedLogin: 'reenter' }, {}, 'signin statement forget-login disconnect'],
  [{ state: 'disconnected', savedLogin: 'active' }, {}, 'signin-code statement forget-login'],
  [{ kind: 'wise', state: 'signin', savedLogin: 'active' }, {}, 'authorise statement disconnect'],
  [{ kind: 'revolut', state: 'setup', droppable: true }, {}, 'connect statement remove'],
  [{}, { mayHold: false }, 'statement'],
  [{}, { readOnly: true }, ''],
])('a chip of %j with %j offers "%s"', (changes, rights, actions) => {
  // Joining the actions makes their order part of the check.
  expect(chipActions(connection(changes), { ...HOLDER, ...rights }).join(' ')).toBe(actions);
});
