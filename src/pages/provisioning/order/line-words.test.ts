/*
 * Checks the sentences and table cells that line-words.ts builds for an order, by comparing whole
 * strings and lists. Pages come from the orderPage fixture, which takes only the fields that a
 * case cares about and fills in the rest, so expected names and sums such as Ana Costa or
 * €1,000.00 may come from its defaults. Amounts go in as minor units and come out as written
 * euros. Because wording, order and punctuation are all compared, a change to a sentence in
 * line-words.ts has to be made here too.
 */
import { expect, test } from 'vitest';
import { rulesOf } from '#shared/budget/rules/approvals';
import { orderPage } from '#testing/fixtures/order-pages';
import { allergenIndex, limitWords, lineNotes, lineRows, rejectWords, repliedWords, sendBackWords } from './line-words';

const WINE = { allergens: ['sulphites'] };

test('allergens are listed by their lines', () => {
  // The numbers skip 4 and 6 on purpose: milk on 1, 2, 3 and 5 must give one run and one single
  // line, and the allergens must keep the order in which they first appear.
  const holds = (n: number, ...allergens: string[]) => ({ n, allergens });
  const lines = [holds(1, 'milk'), holds(2, 'milk', 'egg'), holds(3, 'milk'), holds(5, 'milk'), holds(7, 'tree_nuts')];
  expect(allergenIndex(lines)).toBe('milk (1–3, 5), egg (2), tree_nuts (7)');
});

test('the lines name the guests who must not have what they hold', () => {
  // Capitals test that the owner is written as “the owner” whatever the case of the stored name.
  const guests = [{ guest: 'THE OWNER', severity: 'severe', allergen: 'tree_nuts' }];
  // The guest's allergen differs from the line's, molluscs, yet the two must match as shellfish.
  // The null severity must leave no stray comma or word behind.
  const eaters = [{ guest: 'Dr Okafor', severity: null, allergen: 'crustaceans' }];
  const page = orderPage({
    lines: [
      { allergens: ['milk'] },
      { allergens: ['tree_nuts'], price_minor: null, est_minor: 900 },
      { allergens: ['molluscs'] },
    ],
    order: { state: 'draft', for: { label: 'Crew mess, June' } },
    allergens: [
      { n: 1, allergens: ['milk'], guests: [] },
      { n: 2, allergens: ['tree_nuts'], guests },
      { n: 3, allergens: ['molluscs'], guests: eaters },
    ],
  });
  // Only the first chip of each row is compared. The second row has no price but is not flagged
  // price_to_confirm, so its price asks to be confirmed while its amount still shows the €9.00
  // estimate.
  expect(lineRows(page).rows.map(({ price, amount, allergens }) => [price, amount, allergens[0]?.text])).toEqual([
    ['€2.00', '€20.00', 'Milk'],
    ['price to confirm', '€9.00', 'Tree nuts · the owner, severe'],
    ['€2.00', '€20.00', 'Molluscs · Dr Okafor'],
  ]);
  expect(lineNotes(page)).toEqual([
    'Allergens on 3 lines: milk (1), tree_nuts (2), molluscs (3). Crew-mess food: no guest preference sheet applies.',
    'Line 2 has nuts: the owner has a severe nut allergy (their preference sheet).',
    'Line 3 has shellfish: Dr Okafor has a shellfish allergy.',
  ]);
});

// The line without allergens in “wines and cheese” is enough to silence the sulphites sentence.
// The last two cases differ only in the missing price, which turns “counted at its estimate” into
// “not counted yet”.
test.each([
  [
    'wines alone',
    [WINE, WINE],
    ['Every line carries sulphites (wine). No guest on the trip’s preference sheets is allergic to them.'],
  ],
  ['wines and cheese', [WINE, {}], []],
  [
    'a price to confirm',
    [{ text: 'Turbot', price_to_confirm: true }],
    ['Turbot has its price to confirm: it is counted at its estimate in the total.'],
  ],
  [
    'a price that nobody has estimated',
    [{ text: 'Turbot', price_to_confirm: true, price_minor: null }],
    ['Turbot has its price to confirm: it is not counted yet in the total.'],
  ],
])('under the lines of %s', (_what, lines, notes) => {
  expect(lineNotes(orderPage({ lines }))).toEqual(notes);
});

test('a total that is not that of the lines is explained', () => {
  const notes = (fees_minor: number, state: string) =>
    lineNotes(orderPage({ order: { fees_minor }, quotes: [{ _qzid: 'quote', supplier: 'a', state }] }));
  // With no fees there is nothing to explain, even when a quote was chosen.
  expect(notes(0, 'chosen')).toEqual([]);
  expect(notes(4500, 'received')).toEqual(['The total includes €45.00 of fees.']);
  // A negative fee is a reduction: -18,000 must read as €180.00 “below”, without a minus sign.
  expect(notes(-18_000, 'chosen')).toEqual(['By the quote that was chosen, the total is €180.00 below its lines.']);
});

test('nothing is promised of guests whose sheets were not read, and whoever may read them is told', () => {
  const allergens = [{ n: 1, ...WINE, guests: [] }];
  // Null and false are different answers: null must give no sentence at all, while false must give
  // the one saying that the allergies could not be read.
  const notes = (knows_guests: boolean | null) => lineNotes(orderPage({ lines: [WINE], allergens, knows_guests }));
  expect(notes(null)).toEqual([]);
  expect(notes(false)).toEqual([expect.stringContaining('could not be read')]);
});

test('sending back and rejecting say what hangs on the order', () => {
  // The label carries its own due date, which must drop out of the sentences: they say “the
  // Watermaker service” and take their dates from readiness.
  const page = orderPage({
    order: { state: 'submitted', number: 'AUR-ENG-0003', for: { label: 'Watermaker service due 24 Nov' } },
    readiness: { due_on: '2026-11-24', eta: '2026-11-20', days_before: 4, lead_days: 10, approve_by: '2026-11-10' },
  });
  expect(sendBackWords(page)).toEqual({
    title: 'Send AUR-ENG-0003 back to Ana Costa?',
    note: 'Ana can change the lines and submit it again.',
    summary: 'AUR-ENG-0003 · Marché · 1 line · €1,000.00 · approve by Tue 10 Nov for the Watermaker service.',
  });
  expect(rejectWords(page)).toEqual({
    title: 'Reject AUR-ENG-0003 · €1,000.00?',
    note: 'The order closes; Ana Costa is told. The Watermaker service still needs its parts by Tue 24 Nov.',
  });
});

test('a second small rise of the supplier’s adds up with the first', () => {
  // The approval fixes the €1,000.00 that later replies are measured against.
  const sent = { state: 'sent', approvals: [{ by: 'captain', at: '2026-06-15T09:00:00Z' }] };
  expect(repliedWords(orderPage({ order: sent }), 104_000)).toBe('€1,000.00 → €1,040.00');
  const supplier_changes = [{ before_minor: 100_000, after_minor: 104_000, at: '2026-06-16T09:00:00Z', note: null }];
  const raised = orderPage({ lines: 104_000, order: { ...sent, supplier_changes } });
  // From €1,040.00 to €1,080.00 is less than 4%, but it is 8% above the €1,000.00 approved, so the
  // warning must appear. Measuring against the current total would miss it.
  expect(repliedWords(raised, 108_000)).toBe(
    '€1,040.00 → €1,080.00 · more than 5% above the €1,000.00 approved: it needs approving again',
  );
  expect(repliedWords(raised, 100_000)).toBe('€1,040.00 → €1,000.00');
});

test.each([
  ['captain', 'galley', 'Captain limit €15,000'],
  ['owner', 'galley', 'Manager limit €50,000'],
  ['crew', 'deck', 'Head of department limit €1,000 · above it the captain approves'],
  ['crew', 'engineering', 'Head of department limit €1,000 · engineering orders above €5,000 need 3 quotes'],
])('a %s who orders for the %s reads the limit', (role, dept, words) => {
  // rulesOf() without arguments gives a full set of rules. That matters for the engineering case,
  // since limitWords leaves out the quotes when it is given null.
  expect(limitWords(role, dept, rulesOf())).toBe(words);
});
