/*
 * Checks how loosely shaped answers become a personal-account offer and a list of companies. Both
 * functions under test take plain data, so the cases need no page and no bridge.
 */
import { expect, test } from 'vitest';
import { myCompaniesModel, openOffer } from './personal-model';

/**
 * The letter must be a hexadecimal digit for the id to be well formed.
 */
const uid = (letter: string) => `${letter.repeat(8)}-0000-4000-8000-000000000000`;

test('a personal account is offered when it exists or may be opened', () => {
  expect(openOffer(null).show).toBe(false);
  expect(openOffer({ on: true, mayOpen: false }).show).toBe(false);
  expect(openOffer({ on: true, mayOpen: true })).toMatchObject({ show: true, label: 'Open my personal account' });
  expect(openOffer({ personal: { uid: 'u' } })).toEqual({ show: true, label: 'My personal account', existingUid: 'u' });
});

// The ids from "a" and "A" differ only in case and count as one company, of which the first entry
// stays. The share of 12,000 is held at 100 %, and the role 7 is dropped.
test('the companies are listed once each, by name, with shares held within a whole', () => {
  const companies = [
    {
      uid: uid('a'),
      name: ' Zephyr ',
      type: 'yacht_spv',
      roles: ['owner', 7, 'bosun'],
      share_bp: 333,
      sources: ['relation'],
    },
    { uid: uid('A'), name: 'The same again' },
    { uid: 'broken', name: 'Left out' },
    { uid: uid('b'), kind: 'holding', share_bp: 12_000, member: false },
    { uid: uid('c'), name: 'Meltemi' },
  ];
  expect(myCompaniesModel({ companies }).map(({ name, kindWord, sub }) => [name, kindWord, sub])).toEqual([
    ['A company', 'Holding', '100 % owned · not a member — from your ownership records'],
    ['Meltemi', 'Company', 'share not recorded'],
    ['Zephyr', 'Vessel company', 'Owner, bosun · 3.33 % owned · in your ownership records'],
  ]);
});
