/*
 * Runs pairs of names through the sure and the lenient matching and compares the outcome with the
 * answer listed for each pair. Each pair is tried in both orders, as neither function may depend
 * on which name comes first. A separate test covers the stricter mode, in which the legal form
 * counts too.
 */
import { expect, test } from 'vitest';
import { isOneSupplier, mayBeOneSupplier } from './supplier-names';

/**
 * 'surely' means that both functions say yes, 'perhaps' that only mayBeOneSupplier does. The
 * reverse can't occur, as mayBeOneSupplier also accepts whatever isOneSupplier accepts.
 */
type Answer = 'surely' | 'perhaps' | 'no';

// A likeness of 0.7 is enough for 'perhaps'. "Kalkara" begins "Kalkara Marine" and has 7 of its 13
// letters, so it gets 0.7 + 0.3 × 7/13, about 0.86. "Palma Boats" shares one word of two with
// "Palma Yachts" and gets 0.35. "Tom J. Hardwick" has one lone letter more than "HARDWICK TOM",
// which is still 'surely', but "Dock A" and "Dock B" each have their own.
test.each<[string, string, Answer]>([
  ['Cantiere Rossi S.r.l.', 'CANTIERE ROSSI SRL', 'surely'],
  ['Cantiere Rossi S.r.l.', 'CANTIERE ROSSI S R L', 'surely'],
  ['Cantiere Rossi', 'SRL Cantiere Rossi', 'surely'],
  ['Acmé d.o.o.', 'The Acme Ltd', 'surely'],
  ['Bauer Ltd', 'BAUER LIMITED', 'surely'],
  ['Carter & Lowe', 'CARTER AND LOWE', 'surely'],
  ['Holm & Lund A/S', 'HOLM UND LUND AS', 'surely'],
  ['Müller Segel GmbH', 'MUELLER SEGEL', 'surely'],
  ['Müller', 'Muller', 'surely'],
  ['Blue Water', 'Bluewater', 'surely'],
  ['Sea Front', 'Seafront', 'surely'],
  ['Adriatic Fuel', 'Adriatic Fuels Ltd', 'surely'],
  ['Joe’s Bar', 'JOE S BAR', 'surely'],
  ['Joe’s Bar', 'Joes Bar', 'surely'],
  ['Đukanović Petar', 'PETAR DJUKANOVIC', 'surely'],
  ['Anna Eriksson', 'ERIKSSON ANNA', 'surely'],
  ['Μαρίνα Ζέας Α.Ε.', 'MARINA ZEAS', 'surely'],
  ['Марина София', 'MARINA SOFIA', 'surely'],
  ['Ναυπηγείο Σύρου', 'NAFPIGEIO SYROU', 'surely'],
  ['ร้านอาหาร', 'ร้านอาหาร', 'surely'],
  ['Ltd', 'Ltd', 'surely'],
  ['Cantiere Rossi & C. S.r.l.', 'CANTIERE ROSSI & C. SRL', 'surely'],
  ['Rossi M. & C. S.n.c.', 'ROSSI M E C SNC', 'surely'],
  ['Rossi & Figli', 'ROSSI E FIGLI', 'surely'],
  ['Rossi M. & Figli', 'ROSSI M E FIGLI', 'surely'],
  ['Nautica B. S.r.l.', 'NAUTICA B SRL', 'surely'],
  ['Tom J. Hardwick', 'HARDWICK TOM', 'surely'],

  ['Kalkara', 'Kalkara Marine', 'perhaps'],
  ['Acme Marine Ltd', 'ACME MARINE SUPPLIES', 'perhaps'],
  ['Bluewater Marine Electronics LLC', 'BLUE WATER MARINE ELECTR', 'perhaps'],
  ['Cantiere Rossi', 'Cantiere Navale Rossi', 'perhaps'],
  ['Ocean Care Lda', 'Marina Funchal / Ocean Care', 'perhaps'],
  ['INA d.d.', 'INA - Industrija nafte, d.d.', 'perhaps'],
  ['Cantiere Rossi', 'Cantiere Navale Fratelli Rossi', 'perhaps'],
  ['Club Náutico Palma', 'REAL CLUB NAUTICO DE PALMA', 'perhaps'],
  ['A. & B. Marine', 'Marine', 'perhaps'],

  ['Blue Water Yachting', 'Blue Sky', 'no'],
  ['Palma Boats', 'Palma Yachts', 'no'],
  ['Marina Port Vell', 'Marina Port Adriano', 'no'],
  ['Rossi Yachts', 'Rossi Gioielli', 'no'],
  ['Zed GmbH', 'Acme GmbH', 'no'],
  ['Dock A', 'Dock B', 'no'],
  ['Marina A', 'Marina B', 'no'],
  ['A. & B. Marine', 'A. & C. Marine', 'no'],
  ['Ace Ltd', 'PALACE HOTEL', 'no'],
  ['Mar', 'Marina', 'no'],
  ['Gael', 'Portugal Marine', 'no'],
  ['ร้านอาหาร', 'ร้านกาแฟ', 'no'],
  ['Unknown supplier', 'Unknown supplier', 'no'],
  ['', '', 'no'],
])('whether "%s" and "%s" are one supplier: %s', (one, other, answer) => {
  const isOne = [isOneSupplier(one, other), isOneSupplier(other, one)];
  // likenessOf depends on the order: "Cantiere Navale Rossi" has both words of "Cantiere Rossi",
  // 0.7, but the reverse is two of three, about 0.47. The larger one has to count both ways.
  const mayBeOne = [mayBeOneSupplier(one, other), mayBeOneSupplier(other, one)];
  expect(isOne).toEqual([answer === 'surely', answer === 'surely']);
  expect(mayBeOne).toEqual([answer !== 'no', answer !== 'no']);
});

test('a company and its sister may differ in nothing but a letter or their legal form', () => {
  const isIt = (name: string) => isOneSupplier('Modra Ltd', name, { byLegalForm: true });
  // "LIMITED" is read as "ltd", so the forms agree. "d.o.o." is another form, and the "B" changes
  // the key; without byLegalForm both would pass.
  expect(['MODRA LIMITED', 'Modra d.o.o.', 'Modra B Ltd'].map(isIt)).toEqual([true, false, false]);
  // Transfers can't hold an "&".
  expect(isOneSupplier('B. & C. Modra Ltd', 'B AND C MODRA LTD', { byLegalForm: true })).toBe(true);
});
