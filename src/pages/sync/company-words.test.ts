/*
 * Checks the wording that sync records end up with: the company overview, the pill, the refresh
 * button and the support lines. Records come from the syncAccount fixture with a few fields
 * overridden, go through plainOverview or plainPill at the fixed moment NOON, and are compared
 * with literal text. The overview cases use toMatchObject, so a field they don't name may change
 * without failing them, while the lists they name must keep their length and order.
 */
import { expect, test } from 'vitest';
import type { SyncAccount, SyncNeed } from '#core/sync/overview/record';
import { DAY_MS } from '#shared/days';
import { beforeNoon, NOON, overviewOf, syncAccount } from '#testing/fixtures/sync-records';
import { supportLines } from './centre/support-lines';
import { actingNeed, needLabel, refreshButtonWords } from './centre/words';
import { plainOverview, plainPill } from './company-words';

const OLD: SyncNeed = { kind: 'bank_old', text: 'The bank last answered on Friday.', action: null };
const OFFLINE: SyncNeed = { kind: 'offline', text: 'This Mac is offline.', action: null };
const { network, lease } = syncAccount(1);
/**
 * Three days before NOON is what yields "12 June 12:00", "3 days ago" and "Bank data from 12 June"
 * in the cases below.
 */
const behind = { upToDate: false, bankFresh: false, bankAt: beforeNoon(3 * DAY_MS) };

test('a company with two banks names each in its needs, and says the rest once', () => {
  const accounts = [
    syncAccount(1, { ...behind, needs: [OFFLINE, OLD] }),
    syncAccount(2, { ...behind, needs: [OFFLINE, OLD], bankName: 'Wise', bankAt: null, teamSharedAt: null }),
    syncAccount(3, { label: 'Boreas' }),
  ];
  // The lookup knows only record 1, so record 2 has to fall back on its own bankName, Wise.
  const plain = plainOverview(overviewOf(accounts, [1, 2]), NOON, (mcId) => (mcId === 1 ? 'Tolvik' : null));
  // OFFLINE is on both records but listed once, since it concerns the whole company. OLD stays
  // twice because each copy carries its bank's name. The team line is that of record 2, which has
  // no teamSharedAt.
  expect(plain).toMatchObject({
    sentence: '1 of 2 companies are up to date.',
    chip: '1 needs you',
    companies: [
      {
        label: 'Aurelia Ltd',
        banks: [{ line: 'Tolvik · 12 June 12:00 · on this Mac' }, { line: 'Wise · no bank data yet' }],
        team: { text: 'Not shared yet', ok: false },
        needs: [
          OFFLINE,
          { text: 'The Tolvik bank last answered on Friday.' },
          { text: 'Wise last answered on Friday.' },
        ],
      },
      { label: 'Boreas', team: { text: 'Shared 12:00 · current', ok: true } },
    ],
  });
  const buttons = plain.companies.map(actingNeed).map((acting) => acting && needLabel(acting.need, acting.live));
  expect(buttons).toEqual(['Refresh the Tolvik bank', null]);
});

test('a company that is closed to whoever is signed in counts for nothing, and nothing is asked about it unless it holds their work', () => {
  const theirs = syncAccount(2, { closed: true, upToDate: false });
  expect(plainOverview(overviewOf([syncAccount(1), theirs]), NOON)).toMatchObject({
    total: 1,
    sentence: 'The company is up to date.',
  });
  expect(plainOverview(overviewOf([theirs]), NOON).sentence).toBe('No company on this Mac is open to you.');
  // One need is enough to bring the closed record back into the count, because it stands for work
  // that would otherwise go unmentioned.
  const unsent = { ...theirs, needs: [{ kind: 'share_problem' as const, text: 'Only here', action: null }] };
  expect(plainOverview(overviewOf([unsent]), NOON)).toMatchObject({ total: 1, chip: '1 needs you' });
});

// The rows follow the precedence in plainPill. Waiting changes win over "up to date" while online;
// offline, the first need speaks instead. A kind without a phrase of its own reads "Needs a look",
// and a stale owner's view drops "· current".
test.each<[Partial<SyncAccount>, string]>([
  [{}, 'Up to date · 12:00'],
  [{ network: { ...network, waiting: 1 } }, 'Sharing 1 change…'],
  [{ ...behind, network: { ...network, waiting: 1, online: false }, needs: [OFFLINE] }, 'Offline'],
  [{ ...behind, needs: [OLD] }, 'The bank last answered 3 days ago'],
  [{ ...behind, needs: [{ ...OLD, kind: 'receipt_queue' }] }, 'Needs a look'],
  [behind, 'Bank data from 12 June'],
  [{ upToDate: false, ownerViewCurrent: false }, 'Shared 12:00'],
])('the pill of a bank record: %#', (changes, text) => {
  expect(plainPill(syncAccount(1, changes), NOON).text).toBe(text);
});

test('a bank that another computer holds is not asked, and support is told so', () => {
  const account = syncAccount(1, { lease: { ...lease, status: 'held-elsewhere', note: 'Ask Ada' } });
  const { companies } = plainOverview(overviewOf([account]), NOON);
  expect(refreshButtonWords(companies, false, null).disabled).toBe(true);
  expect(supportLines(account, NOON)).toEqual([
    'Documents kept: 0 — forward invoices to add them',
    'Owner’s view not published yet · bank held by another computer — Ask Ada',
    'Tolvik Online: shared today 12:00',
  ]);
});
