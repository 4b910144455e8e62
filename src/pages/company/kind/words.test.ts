/*
 * Checks the wording around a company's kind and the rule for saving it. The first three tests
 * vary one vessel profile, and the last feeds access rows to accessLines. toMatchObject compares
 * only the fields named, so the others are not covered by those expectations.
 */
import { expect, test } from 'vitest';
import type { AccountProfile } from '#shared/company-kind';
import { saveKind } from './profile';
import { accessLines, askedWords, kindChipWords, kindEyebrowWords } from './words';

/**
 * Leaves out mayChange, which counts as allowed; a case that needs a refusal sets it to false.
 */
const VESSEL: AccountProfile = { managedClientId: 1, entityType: 'vessel', source: 'set', suggestion: null };

test('the kind says who set it and who may change it', () => {
  expect(kindChipWords({ ...VESSEL, by: 'Marta', at: '2026-10-19', mayChange: false })).toMatchObject({
    change: false,
    tip: 'Set by Marta on 19 Oct 2026. Owners, Managers and Tolvik change it.',
  });
  expect(kindEyebrowWords({ ...VESSEL, source: 'inferred' })).toMatchObject({
    word: 'Vessel',
    link: true,
    tip: 'Read by Tolvik — not confirmed yet. Opens the company card, where the kind is changed.',
  });
  expect(kindEyebrowWords(null).word).toBe('Choose the kind');
  // Without a kind and without the right to set one, the head has no word to show.
  const unset = { ...VESSEL, entityType: null, mayChange: false };
  expect(kindEyebrowWords(unset).word).toBeNull();
});

test('the AI’s answer says when it differs from a person’s choice', () => {
  const suggestion = {
    entityType: 'holding',
    confidence: 0.874,
    reasons: [],
    at: null,
  } satisfies AccountProfile['suggestion'];
  // 0.874 times 100 rounds to 87. The words after the dash need source 'set' and a differing kind,
  // and VESSEL brings both.
  expect(askedWords({ ...VESSEL, suggestion }, null)).toBe(
    'Kind: reads as holding company (87%) — not what was chosen; see why.',
  );
});

test('a kind is saved only when it changes and the person may change it', async () => {
  const core = {
    // Rejects whenever it is called, so the first two cases would answer 'Ask a manager.' if
    // saveKind got as far as calling it.
    accountProfileSet: () => Promise.reject(new Error('NotAllowedError: Ask a manager.')),
  };
  const blocked = { ...VESSEL, mayChange: false, changeBlocked: 'This is a read-only copy.' };
  expect(await saveKind(core, 1, VESSEL, 'vessel')).toEqual({ ok: false, error: 'Nothing to save.' });
  expect(await saveKind(core, 1, blocked, 'shore')).toEqual({ ok: false, error: 'This is a read-only copy.' });
  expect(await saveKind(core, 1, VESSEL, 'shore')).toEqual({ ok: false, error: 'Ask a manager.' });
});

test('whoever owns the company or is suspended is marked beside their role', () => {
  // The first row has a role other than owner, so all three words appear; the second shows what
  // stands in for a missing role and name.
  const rows = [
    { name: 'ana de souza', role: 'manager', title: null, status: 'suspended', isOwner: true },
    { name: '', role: null, title: null, status: 'active', isOwner: false },
  ];
  expect(accessLines(rows)).toMatchObject([
    { role: 'Manager · owner · suspended', initials: 'AD' },
    { role: 'Member', initials: '·' },
  ]);
});
