/*
 * Runs the counterparty passes against a sandboxed network, model and clock. Bank rows go in
 * through `upsertTransactions`, a pass asks the network which party each row belongs to, and
 * enrichment then builds a profile from the bank data, linked invoices, VIES and the model. The
 * results are read back through the bridge, the store and what the sandboxed network has kept.
 * Time moves only with the test clock, so follow-up passes have to be waited for with `advance` or
 * `run`.
 */
import { expect, test } from 'vitest';
import { signals } from '#core/base/signals';
import { atOnce } from '#core/base/steps';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { getOrThrow } from '#core/store/managed-clients';
import { BUYERS, SUPPLIERS } from '#sandbox/model/samples/parties';
import { range } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, addLocalBank, column } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { getCached } from '../categorize/merchants';
import { upsertTransactions } from '../transactions';
import { pendingEnrichCount, recheckProfiles } from './enrich';
import { kick, runPass } from './resolve';
import { txnCounterpartyMap } from './store';

const RESOLVE = 'counterparties/resolve';

const withoutAi = () => startSignedIn({ prepare: (sandbox) => sandbox.network.features.delete('ai_federation') });

/**
 * The name is the same throughout, but each id gives another account, so the count of payments is
 * also the count of parties.
 */
function payments(count: number) {
  return range(count).map((id) => bankTransaction({ id, partnerName: 'Supplier', partnerAccount: `MT00BANK${id}` }));
}

test('each party is asked for once, however many newer rows have none, and then serves every company', async () => {
  const core = await withoutAi();
  // The fees carry no partner and outnumber the payments, so a pass that just took the newest rows
  // could spend itself on them.
  const fees = range(600).map((index) => bankTransaction({ id: `fee-${index}`, type: 'FEE', date: '2026-06-14' }));
  // Shares its account with payment 0, which is why 152 rows are assigned but only 151 parties
  // resolved.
  const again = bankTransaction({ id: 'again', partnerAccount: 'MT00BANK0' });
  upsertTransactions(core.mcId, [...fees, ...payments(151), again]);
  expect(await runPass(core.mcId)).toMatchObject({
    assigned: 152,
    resolved: 151,
    created: 151,
    pending: 0,
    error: null,
  });
  // The 151 parties are split over two requests; a third would mean that some party was asked for
  // again.
  expect(core.sandbox.requests(RESOLVE)).toHaveLength(2);

  const other = addLocalBank();
  upsertTransactions(other, [again]);
  // Three kicks in a row must end in a single change event for this company, as the list of events
  // below shows.
  for (const _ of range(3)) kick(other);
  await core.clock.advance(2500);
  expect(atOnce(txnCounterpartyMap(other))).toEqual({ again: atOnce(txnCounterpartyMap(core.mcId))[0] });
  expect(core.events('counterpartiesChanged')).toEqual([[core.mcId], [other]]);
});

test('what a bank’s reading brings is resolved soon after, also where it is more than a pass takes', async () => {
  const { mcId, clock } = await withoutAi();
  upsertTransactions(mcId, payments(601));
  // No pass is called here: the signal alone has to start the first one, and the rest must follow
  // within the ten seconds.
  signals().historySynced(mcId);
  await clock.advance(10 * SECOND_MS);
  expect(column('SELECT count(*) FROM bank_transactions WHERE counterparty_uid IS NULL')).toEqual([0]);
});

test('a refusal is reported, and the row can be resolved on demand afterwards', async () => {
  const { mcId, bridge, sandbox } = await withoutAi();
  upsertTransactions(mcId, payments(1));
  // Just the next request fails, so the row stays pending after the pass and the one on demand
  // gets through.
  sandbox.failNext(RESOLVE, { status: 500, body: { message: 'Busy' } });
  expect(await runPass(mcId)).toMatchObject({ pending: 1, error: 'Counterparty resolve failed: HTTP 500 Busy' });
  expect(await bridge.counterpartyResolveRow(mcId, 0)).toMatchObject({
    state: 'assigned',
    counterparty: { country: 'MT' },
  });
});

test('a company that is not on the network says so without a warning', async () => {
  const { bridge, logText } = await startOfflineCore();
  const bank = addLocalBank();
  upsertTransactions(bank, payments(1));
  expect(await runPass(bank)).toMatchObject({ error: 'needs network' });
  expect(await bridge.counterpartyResolveRow(bank, 0)).toMatchObject({ state: 'needs-network' });
  expect(logText()).not.toContain('needs network');
});

test('VIES and the invoice overrule the model, and the profile teaches a category and reaches the network', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  const { fuel } = SUPPLIERS;
  // The bank's spelling differs from the legal name, while the account is the supplier's own, the
  // same one that its invoice gives.
  upsertTransactions(mcId, [bankTransaction({ partnerName: 'BUNK PONENTE', partnerAccount: fuel.iban })]);
  linkDocument(addDocument(mcId, { invoice_number: 'F-7', parsed_json: JSON.stringify({ vendor: fuel }) }), 't-1');
  expect(await clock.run(bridge.counterpartiesRun(mcId))).toMatchObject({ enriched: 1 });
  const profile = (await bridge.counterpartyFor(mcId, 't-1'))?.enrichment;
  // `verified` names the origin of each fact: the register for name, address and VAT number, the
  // invoice for email and IBAN.
  expect(profile).toMatchObject({
    legalName: 'Bunkeraggi Del Ponente S.R.L.',
    vatId: fuel.vatId,
    confidence: 0.95,
    verified: { legalName: 'vies', address: 'vies', vatId: 'vies', email: 'invoice', iban: 'invoice' },
    sources: [
      'bank data',
      'invoice',
      `VIES ${fuel.vatId} · valid`,
      'OpenStreetMap · 18038 Sanremo, IT',
      'bunkeraggi-ponente.example',
    ],
  });
  // The category is learned under the bank's wording, since that is what later lines will show.
  expect(getCached(mcId, 'BUNK PONENTE')).toBe('Fuel & bunkering');
  // `toEqual` passes over undefined keys, so this demands the whole profile on the network, but
  // without `stats`.
  expect(sandbox.network.counterparties.get(`iban:${fuel.iban}`)?.enrichment).toEqual({ ...profile, stats: undefined });
});

test('a customer is not taken for the company that sent the invoice', async () => {
  const { mcId, bridge, clock } = await startSignedIn();
  // The money comes in, so the invoice's vendor is the side that was paid, and its VAT number must
  // not end up in the charterer's profile.
  upsertTransactions(mcId, [bankTransaction({ partnerName: 'CHARTERER', amount: 100, direction: 'in' })]);
  const parsed_json = JSON.stringify({ vendor: BUYERS.aurelia, buyer: { name: 'Charterer' } });
  linkDocument(addDocument(mcId, { parsed_json }), 't-1');
  await clock.run(bridge.counterpartiesRun(mcId));
  const profile = (await bridge.counterpartyFor(mcId, 't-1'))?.enrichment;
  expect(profile).toMatchObject({ vatId: null, verified: {} });
});

test('what was paid is shown to those who may see it, and is no part of the profile that travels', async () => {
  const { mcId, mcIdOf, bridge, sandbox, clock } = await startSignedIn();
  const { iban } = SUPPLIERS.marina;
  // A second bank under the same company uid: three payments from three banks, yet only two
  // companies.
  const otherBank = addBank('Sea Holly Ltd', { tolvik_uid: getOrThrow(mcId).tolvik_uid, bank_kind: 'wise' });
  for (const bank of [mcId, otherBank, mcIdOf('boreas')]) {
    upsertTransactions(bank, [bankTransaction({ partnerAccount: iban })]);
    await runPass(bank);
  }
  await clock.run(bridge.counterpartiesRun(mcId));
  const stats = async () => (await bridge.counterpartyFor(mcId, 't-1'))?.enrichment?.stats;
  expect(await stats()).toMatchObject({ payments: 3, totals: { EUR: 300 }, companies: 2 });
  // No pass runs between the two readings, so the figures must be worked out on each read from
  // what the person may see now.
  sql("UPDATE account_access SET abilities = '[]' WHERE managed_client_id = ?").run(mcIdOf('boreas'));
  expect(await stats()).toMatchObject({ payments: 2, totals: { EUR: 200 }, companies: 1 });

  const stored = column('SELECT enrichment FROM counterparties UNION ALL SELECT out FROM ai_results');
  const shared = sandbox.network.counterparties.get(`iban:${iban}`)?.enrichment;
  expect(JSON.stringify([stored, shared])).not.toContain('totals');
});

test('a profile that strangers made brings only sound facts, and not what they paid', async () => {
  const { mcId, bridge, sandbox } = await withoutAi();
  const stats = { payments: 42, totals: { EUR: 120_000 }, companies: 3 };
  // Only the name is usable: the website is a number, the latitude a string, and the evidence has
  // no label.
  const enrichment = { legalName: 'Bunkeraggi', evidence: [{ type: 'web' }], website: 7, geo: { lat: '1' }, stats };
  const paper = (label: string) => ({ type: 'invoice', label, url: null });
  // Without their numbers both papers read "invoice", so they must also merge into one entry.
  const older = { evidence: [paper('invoice F-7'), paper('invoice F-8')], sources: ['invoice F-7', 'invoice F-8'] };
  sandbox.network.counterparties.set('iban:MT00BANK0', { tolvik_uid: 'fuel', enrichment });
  sandbox.network.counterparties.set('iban:MT00BANK1', { tolvik_uid: 'yard', enrichment: older });
  upsertTransactions(mcId, payments(2));
  await runPass(mcId);
  const profiles = (await bridge.counterpartiesList(mcId)).map(({ tolvikUid, enrichment: profile }) => [
    tolvikUid,
    profile,
  ]);
  expect(Object.fromEntries(profiles)).toMatchObject({
    fuel: { legalName: 'Bunkeraggi' },
    yard: { evidence: [paper('invoice')], sources: ['invoice'] },
  });
  expect(JSON.stringify(profiles)).not.toMatch(/F-7|120000|website|geo/);
});

test('two failures settle a party until it is forced, and a thin dossier’s answer is not taken on trust', async () => {
  const { mcId, bridge, sandbox, clock } = await startSignedIn();
  upsertTransactions(mcId, [bankTransaction({ merchant: 'Bar Sport' })]);
  // An answer that is no profile counts as a failure; the first leaves the party pending, the
  // second takes it off the list.
  sandbox.model.script('counterparty', () => 'I cannot tell.');
  await clock.run(bridge.counterpartiesRun(mcId));
  expect(pendingEnrichCount(mcId)).toBe(1);
  await clock.run(bridge.counterpartiesRun(mcId));
  expect(pendingEnrichCount(mcId)).toBe(0);

  // Each field tests a rule of its own: an unknown kind, identifiers with nothing to back them, a
  // bare domain, an overlong text and a low confidence.
  sandbox.model.script('counterparty', () => ({
    kind: 'shipyard',
    vatId: 'IT1',
    registrationNumber: 'C 99',
    website: 'bar.example',
    description: 'word '.repeat(100),
    defaultCategory: 'Food & dining',
    confidence: 0.59,
  }));
  const uid = atOnce(txnCounterpartyMap(mcId))['t-1'] ?? '';
  // The model would answer now, but a settled party is not asked about again unless forced.
  expect((await clock.run(bridge.counterpartyEnrich(mcId, uid)))?.enrichment).toBeNull();
  // The summary is cut to 320 characters: 63 times "word " makes 315, then "word" and the
  // ellipsis.
  expect((await clock.run(bridge.counterpartyEnrich(mcId, uid, true)))?.enrichment).toMatchObject({
    kind: 'unknown',
    vatId: null,
    registrationNumber: null,
    website: 'https://bar.example/',
    summary: expect.stringMatching(/^(word ){63}word…$/),
    webSearched: false,
  });
  // The suggested category came with a confidence of 0.59 and is not taught to the merchant cache.
  expect(getCached(mcId, 'BAR SPORT')).toBeNull();
  expect(await clock.run(recheckProfiles(mcId))).toEqual({ profiled: 1 });
});

test('a party waits for a model that is busy, and no pass is hurried after it', async () => {
  const { mcId, bridge, sandbox, clock, logText } = await startSignedIn();
  upsertTransactions(mcId, payments(1));
  // Enough failures to outlast all three runs. Two ordinary failures would have settled the party,
  // so still finding it pending shows that a busy model is not counted against it.
  sandbox.failNext('POST /v1/messages', { status: 529, times: 100 });
  for (const _ of range(3)) expect(await clock.run(bridge.counterpartiesRun(mcId))).toMatchObject({ enriched: 0 });
  expect(pendingEnrichCount(mcId)).toBe(1);
  expect(logText()).not.toContain('still pending');
});

test('a pass makes 100 profiles, and the next follows by itself', async () => {
  const { mcId, bridge, clock, logText, events } = await startSignedIn();
  upsertTransactions(mcId, payments(102));
  expect(await clock.run(bridge.counterpartiesRun(mcId))).toMatchObject({ enriched: 100 });
  expect(logText()).toContain(`2 profiles still pending for mc=${mcId} — continuing in 45s`);
  // Counted beforehand, so that only events from the follow-up pass can raise the number.
  const told = events('counterpartiesChanged').length;
  // Just beyond the 45 seconds that the log line announces.
  await clock.advance(48 * SECOND_MS);
  expect(events('counterpartiesChanged').length).toBeGreaterThan(told);
  // That pass is automatic, and this Mac does not hold the company's bank.
  expect(await runPass(mcId)).toMatchObject({ enriched: 0, waiting: 'off-lease' });
});
