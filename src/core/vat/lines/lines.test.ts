/*
 * Runs small document literals through the code that cuts a document into VAT lines, and checks
 * the amounts and the nature of each line. The first tests call buildLines alone and compare net,
 * VAT and rate; later ones try the word lists and the ranking of nature sources without any
 * document. The last tests on natures chain the two steps: buildLines makes the lines, and
 * withNatures takes them in the same order, so results are picked by position. Each literal holds
 * only the fields that its case turns on, because an extra sum could lead buildLines to another
 * reading.
 */
import { describe, expect, test } from 'vitest';
import { range } from '#shared/collections';
import { moneyWord } from '#shared/written-money';
import type { FiscalDocument } from '../document';
import { natureByWords } from '../natures';
import { buildLines } from './build';
import { documentTextOf, lineNature, withNatures } from './nature';

/**
 * Used by four cases with different sums beside it, all of which must come to net 90 and VAT 18.
 * The discount leaves 1 − 10/100 = 0.9 of the first item, so it never becomes a line of its own.
 * The array is shared, so buildLines must copy items and not change them.
 */
const discounted = [
  { total: 100, vatRate: 20 },
  { total: -10, vatRate: 20 },
];

// Each expected row is net, VAT, rate and whether the rate was computed. In the first case the
// items sum to 121, above 100 + 21/2, so they include VAT; the first one's share is 100/121, which
// gives 82.64 and 17.36. In the case of several rates less a deposit, the rated items come to 300
// + 28 = 328; that is 128 above the total, just what the deposit took off, so the reading fits and
// VAT is 28.
test.each<[string, FiscalDocument, unknown[][]]>([
  [
    'items that include their VAT',
    { subtotal: 100, vatAmount: 21, total: 121, lineItems: [{ total: 100 }, { total: 21 }] },
    [
      [82.64, 17.36, 21, true],
      [17.36, 3.64, 21, true],
    ],
  ],
  [
    'unassigned VAT going to the rated items',
    { vatAmount: 21, lineItems: [{ total: 100, vatRate: 20 }, { total: 50 }, { total: 0 }] },
    [
      [100, 21, 20, false],
      [50, 0, 0, true],
    ],
  ],
  ['a credit note', { vatAmount: -20, lineItems: [{ total: -100, vatRate: 20 }] }, [[100, 20, 20, false]]],
  [
    'an item that is all VAT',
    { subtotal: 0, vatAmount: 40, total: 40, lineItems: [{ total: 40 }] },
    [[0, 40, 0, true]],
  ],
  [
    'a discount, by the tiers',
    { lineItems: discounted, vatLines: [{ rate: 20, taxable: 90, tax: 18 }] },
    [[90, 18, 20, false]],
  ],
  [
    'a discount, by the totals',
    { lineItems: discounted, total: 108, vatAmount: 18, vatRate: 20 },
    [[90, 18, 20, false]],
  ],
  ['a discount without totals', { lineItems: discounted }, [[90, 18, 20, false]]],
  [
    'a discount that stands as a tier of its own',
    {
      lineItems: discounted,
      vatLines: [
        { rate: 20, taxable: 100, tax: 20 },
        { rate: 20, taxable: -10, tax: -2 },
      ],
    },
    [[90, 18, 20, false]],
  ],
  [
    'a discount that only the totals tell',
    { lineItems: [{ total: 100, vatRate: 20 }], subtotal: 80, vatAmount: 16, vatRate: 20, total: 96 },
    [[80, 16, 20, false]],
  ],
  [
    'a discount that only the tiers place',
    {
      lineItems: [{ total: 200, vatRate: 25 }, { total: 100, vatRate: 13 }, { total: -30 }],
      vatAmount: 55.5,
      vatLines: [
        { rate: 25, taxable: 170, tax: 42.5 },
        { rate: 13, taxable: 100, tax: 13 },
      ],
    },
    [
      [170, 42.5, 25, false],
      [100, 13, 13, false],
    ],
  ],
  [
    'several rates, of which the VAT alone tells a discount',
    {
      lineItems: [
        { total: 200, vatRate: 25 },
        { total: 100, vatRate: 10 },
      ],
      vatAmount: 54,
    },
    [
      [200, 45, 25, false],
      [100, 9, 10, false],
    ],
  ],
  [
    'a deposit that was paid for all of it',
    {
      lineItems: [{ total: -187.5 }, { total: 100, vatRate: 25 }, { total: 50, vatRate: 25 }],
      subtotal: 150,
      vatAmount: 37.5,
      vatRate: 25,
      total: 187.5,
    },
    [
      [100, 25, 25, false],
      [50, 12.5, 25, false],
    ],
  ],
  [
    'a deposit that was paid for all of it, less a discount that only the totals tell',
    {
      lineItems: [{ total: 100, vatRate: 25 }, { total: 50, vatRate: 25 }, { total: -180 }],
      subtotal: 144,
      vatAmount: 36,
      vatRate: 25,
      total: 180,
    },
    [
      [96, 24, 25, false],
      [48, 12, 25, false],
    ],
  ],
  [
    'items with their VAT, several rates and a discount that only the totals tell',
    {
      lineItems: [
        { total: 125, vatRate: 25 },
        { total: 110, vatRate: 10 },
      ],
      subtotal: 180,
      vatAmount: 31.5,
      total: 211.5,
    },
    [
      [90, 22.5, 25, false],
      [90, 9, 10, false],
    ],
  ],
  [
    'a charter whose subtotal leaves out the provisions, and its total what was paid',
    { lineItems: [{ total: 500, vatRate: 20 }, { total: 150 }], subtotal: 500, vatAmount: 100, total: 450 },
    [
      [500, 100, 20, false],
      [150, 0, 0, true],
    ],
  ],
  [
    'a charter whose provisions come near to what was paid',
    {
      lineItems: [{ total: 500, vatRate: 20 }, { total: 175 }, { total: -250 }],
      subtotal: 500,
      vatAmount: 100,
      total: 525,
    },
    [
      [500, 100, 20, false],
      [175, 0, 0, true],
    ],
  ],
  [
    'a discount under reverse charge, where no rate is printed',
    { lineItems: [{ total: 1000 }], subtotal: 900, vatAmount: 0, total: 900 },
    [[900, 0, 0, true]],
  ],
  [
    'a till receipt that prints only the rate, and has its total for a subtotal',
    { lineItems: [{ total: 118, vatRate: 18 }], subtotal: 118, total: 118 },
    [[100, 18, 18, false]],
  ],
  [
    'several rates without an amount of VAT, less a deposit',
    {
      lineItems: [{ total: 100, vatRate: 18 }, { total: 200, vatRate: 5 }, { total: -128 }],
      total: 200,
    },
    [
      [100, 18, 18, false],
      [200, 10, 5, false],
    ],
  ],
  ['a rate and a total', { vatRate: 18, total: 118 }, [[100, 18, 18, false]]],
  ['totals only', { subtotal: 80, vatAmount: 20 }, [[80, 20, 25, true]]],
  ['nothing', {}, [[0, 0, null, true]]],
])('lines of %s', (_name, document, expected) => {
  // The index, the source item and isGuess are left out of the comparison, so a change to those
  // passes unseen here. Row order does count, as does the lack of a sign: the credit note of −100
  // is expected as 100.
  expect(buildLines(document).map(({ net, vat, rate, derived }) => [net, vat, rate, derived])).toEqual(expected);
});

// Both readings are within the tolerance of a cent per item, 0.20 for twenty. Without VAT in them
// the items give 60 × 5.5% = 3.30, which is 0.17 off; with VAT in them they give 60 × 5.5/105.5 =
// 3.13. The nearer reading has to win, not the first that fits.
test('the many small items of a till receipt include their VAT, though without it they would come near to it, too', () => {
  const lineItems = range(20).map(() => ({ total: 3, vatRate: 5.5 }));
  const lines = buildLines({ lineItems, subtotal: 56.87, vatAmount: 3.13, total: 60 });
  // The set folds equal amounts into one, so this holds only if all the lines have the net 2.84;
  // the other reading would give 3.
  expect(new Set(lines.map(({ net }) => net))).toEqual(new Set([2.84]));
});

// A third of 10 is 3.33, and three of those make only 9.99. The running sum is rounded instead:
// 3.33, 6.67, 10.00, and each line gets the step between two sums, so the middle one has the extra
// cent.
test('the lines have the printed VAT to the cent', () => {
  const lineItems = [1, 2, 3].map(() => ({ total: 18.52, vatRate: 18 }));
  const lines = buildLines({ lineItems, subtotal: 55.56, vatAmount: 10, total: 65.56 });
  expect(lines.map(({ vat }) => vat)).toEqual([3.33, 3.34, 3.33]);
});

// The discount of 30 leaves 1 − 30/300 = 0.9 of both items, or 1 − 30/200 = 0.85 of the berth
// alone. A kind or rate that matches no item narrows nothing, so the discount then falls on both.
test.each([
  ['each of several kinds of items', 'Discount', null, [180, 90]],
  ['those of its rate', 'Discount', 18, [170, 100]],
  ['those of the kind that it names', 'Discount on the berth', null, [170, 100]],
  ['each where it names none of theirs', 'Returned spare parts', null, [180, 90]],
])('a discount lowers %s', (_which, description, vatRate, expected) => {
  const lineItems = [
    { description: 'Berth', total: 200, vatRate: 18 },
    { description: 'Dinner at the restaurant', total: 100, vatRate: 7 },
    { description, total: -30, vatRate },
  ];
  expect(buildLines({ lineItems }).map(({ net }) => net)).toEqual(expected);
});

// Null means that the words tell no nature. Many rows come in pairs that pull against each other:
// "Porto" is postage in German but a harbour in Italian, and "Zoll" is customs or an inch. Others
// fix which word wins when several are present, as in "Fuel delivery". A new word should be tried
// against its neighbours here.
test.each([
  ['Hébergement web mutualisé', 'software'],
  ['Hébergement équipage, 2 nuits', 'accommodation'],
  ['Customs clearance fee', 'tax'],
  ['Customs House Hotel, two nights', 'accommodation'],
  ['Zollamt', 'tax'],
  ['Transport of yacht crew', null],
  ['Berth, M/Y Carina', 'berth'],
  ['Schlauch 1 1/2 Zoll', null],
  ['2 Zollanmeldungen', 'tax'],
  ['Astilleros Cala Blava S.L.', 'repair'],
  ['Yachtwerft Kiel GmbH', 'repair'],
  ['Porto und Verpackung', 'goods_transport'],
  ['Crew uniform laundry', 'service'],
  ['Pressing uniformes', 'service'],
  ['Crew uniforms', 'goods'],
  ['Sosta in porto, 3 notti', null],
  ['Customer', null],
  ['Lučka pristojba', 'port_fee'],
  ['Hotel restaurant', 'accommodation'],
  ['Cafe\u0301', 'restaurant'],
  ['Caffè', null],
  ['Rent-a-car', 'car_hire'],
  ['Huur wagen', 'car_hire'],
  ['Charterprovision', 'agency'],
  ['Provvigione sul noleggio', 'agency'],
  ['Entertainment system', null],
  ['BMW X3 xDrive', 'passenger_car'],
  ['Osobni automobil', 'passenger_car'],
  ['Repair of the company car', 'repair'],
  ['P & I cover', 'insurance'],
  ['Plaća za ožujak', 'wages'],
  ['Obračun plaća za ožujak', 'professional'],
  ['Plaćanje po ponudi', null],
  ['Placemats', null],
  ['Crew placement fee', 'crew'],
  ['Payroll for the chief engineer, March', 'wages'],
  ['Payroll services', 'crew'],
  ['Harbour Payroll  d.o.o.', null],
  ['Commission of 15% on the charter in June', 'agency'],
  ['Charter, commission included', 'vessel_hire'],
  ['Električna energija', 'goods'],
  ['Fuel delivery', 'fuel'],
  ['Spare-parts', 'goods'],
  ['Partsxyz', null],
  ['Électricité', 'goods'],
  ['Čišćenje broda', 'service'],
  ['Épicerie du port', 'provisions'],
  ['Provision of services', null],
  ['Provision 15 %', null],
  ['Ticket to the museum', 'event'],
  [' ', null],
])('"%s" is %s', (text, nature) => {
  // toBe is strict, so a text without a nature must give null and not undefined.
  expect(natureByWords(text)).toBe(nature);
});

describe('the nature of a line', () => {
  // Each context adds one source to the one before, so a higher source is shown to win while the
  // lower ones are still there. The ranking is override, the item's words, supplier rule, reader
  // category, document text, payment category. "Other" counts as no category, and a nature from
  // the payment is reported as coming from the document.
  test('comes from the first source that has one', () => {
    const fromPayment = { paymentCategory: 'Insurance' };
    const fromText = { ...fromPayment, documentText: 'Adriatic Shipyard' };
    const fromRule = { ...fromText, supplierRule: 'agency' } as const;
    const item = { description: 'Diesel', category: 'Food & dining' };
    expect(
      [
        lineNature(item, { ...fromRule, override: 'gift' }),
        lineNature(item, fromRule),
        lineNature({ category: item.category }, fromRule),
        lineNature({ category: item.category }, fromText),
        lineNature({ category: 'Other' }, fromText),
        lineNature({}, fromPayment),
        lineNature({}, {}),
      ].map(({ nature, from }) => `${nature} by ${from}`),
    ).toEqual([
      'gift by override',
      'fuel by words',
      'agency by supplier',
      'restaurant by reader-category',
      'repair by document',
      'insurance by document',
      'unknown by none',
    ]);
  });

  // With several items, a word in the raw text may belong to any one of them, and would colour the
  // rest.
  test('is not taken from the raw text of a document with several items', () => {
    const document = { vendor: { name: 'Maris' }, rawText: 'Berth' };
    expect(documentTextOf(document)).toBe('Maris Berth');
    expect(documentTextOf({ ...document, lineItems: [{}, {}] })).not.toContain('Berth');
  });

  test('is that of the work for a technician’s travel, but not for a flight', () => {
    const natureBeside = (description: string, work: string) => {
      // The work comes first, so the line asked for is at position 1. Both items need an amount,
      // since buildLines drops those without one, and both have the same category, so only the
      // words can make the results differ.
      const lineItems = [work, description].map((text) => ({
        description: text,
        total: 10,
        category: 'Travel & transport',
      }));
      return withNatures(buildLines({ lineItems }), {})[1]?.nature;
    };
    expect(natureBeside('Reisekosten', 'Engine repair')).toBe('repair');
    expect(natureBeside('Frais de déplacement', 'Legal advice')).toBe('professional');
    expect(natureBeside('Flight to Palma', 'Engine repair')).toBe('passenger_transport');
    // Agency work does not draw travel to itself, so the line keeps the nature of travel.
    expect(natureBeside('Reisekosten', 'Agency fee')).toBe('passenger_transport');
  });

  test('follows the goods for a delivery that no person set, and names a supplier rule', () => {
    const lineItems = ['Courier', 'Diesel', 'Courier', 'Item 7'].map((description) => ({ description, total: 10 }));
    // The override key counts from 0, so 2 is the second "Courier". It has the same words as the
    // first, and only the override keeps it from following the diesel. "Item 7" says nothing by
    // its words, which leaves it to the supplier rule.
    const [delivery, , kept, ruled] = withNatures(buildLines({ lineItems }), {
      overrides: { 2: 'goods_transport' },
      supplierRule: { name: 'Maris', nature: 'repair', setBy: 'Ana', setAt: '2025-03-01T10:00:00Z', note: 'our yard' },
    });
    // Extra fields are ignored by toMatchObject, but arrays must agree in length, so exactly one
    // citation is expected, and below no notes at all.
    expect(delivery).toMatchObject({
      nature: 'fuel',
      from: 'document',
      cites: [{ ref: 'Dir. 2006/112/EC art. 78(b)' }],
    });
    expect(kept).toMatchObject({ nature: 'goods_transport', from: 'override', notes: [] });
    expect(ruled?.notes).toEqual(['As set for Maris at this company by Ana on 2025-03-01 — our yard.']);
  });
});

test('money in words has at most two decimals, and survives a bad code', () => {
  expect(moneyWord(1250, 'EUR')).toBe('€1,250.00');
  // KWD has three decimals by standard, yet two are expected. The \s also accepts a no-break
  // space.
  expect(moneyWord(1.5, 'KWD')).toMatch(/^KWD\s1\.50$/);
  expect(moneyWord(1250, 'EURO')).toBe('1250.00 EURO');
});
