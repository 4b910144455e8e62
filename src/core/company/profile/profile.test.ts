/*
 * Tests how a company's facts are gathered and which of them wins. The groups take the sources in
 * turn: typed values and settings, papers, the register, the model's look-up and the suggested
 * kind of company. They share `core`, a sandbox started afresh before each test, and mostly write
 * facts first, then offer competing ones and read the profile back. Counting the model's calls
 * shows whether work was repeated.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { aiForce } from '#core/ai-jobs/background-reader/force';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveRecord } from '#core/sharing/records/local';
import { sql } from '#core/store/db';
import { citing } from '#sandbox/model/prompt';
import { incorporationPaper, vatPaper } from '#sandbox/model/samples/papers';
import { BUYERS } from '#sandbox/model/samples/parties';
import type { Verification } from '#shared/company/verification';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { paperFile } from '#testing/fixtures/sample-files';
import { temporaryFolder } from '#testing/folder';
import { startWithOwnKey } from '#testing/own-key';
import { suggestCompanyType, typeEvidence } from '../kind-suggestion';
import { parseCompanyDocReply } from '../papers/reading';
import { applyFacts, getCompanyProfile, overwriteFacts, setCompanyField } from './facts';
import { adoptCompanyInference, lookUpWhenDue } from './look-up';
import { fillFromRegistry, registerLines } from './register';

const EARLY = '2026-01-01T00:00:00.000Z';
const LATE = '2026-05-01T00:00:00.000Z';

let core: Awaited<ReturnType<typeof startWithOwnKey>>;

beforeEach(async () => {
  core = await startWithOwnKey();
});

/**
 * Changes the client's settings, not the profile, so that tests can see the profile take its first
 * facts from there.
 */
function setUpAs(columns: { legal_name: string; vat_number?: string }) {
  return core.bridge.updateManagedClient(core.mcId, columns);
}

/**
 * The revision is compared before and after a step to show that a write without news leaves the
 * row alone.
 */
function rev() {
  return sql('SELECT rev FROM company_profile').pluck().get();
}

describe('sourced facts', () => {
  // The source decides before the date: a document replaces an operator's value, an operator's
  // replaces a bank's, and a later guess does not replace a bank's. Between document and registry
  // the later one wins. The same source may replace itself even with an earlier date, and an
  // unknown source such as 'oracle' gives way even to a guess.
  test.each([
    ['bank', LATE, 'operator', EARLY, true],
    ['operator', EARLY, 'bank', LATE, false],
    ['bank', EARLY, 'inferred', LATE, false],
    ['operator', LATE, 'document', EARLY, true],
    ['document', LATE, 'registry', EARLY, false],
    ['document', EARLY, 'registry', LATE, true],
    ['document', LATE, 'document', EARLY, true],
    ['oracle', LATE, 'inferred', EARLY, true],
  ])('held by %s (%s), offered by %s (%s): replaced %s', (held, heldAt, source, at, isReplaced) => {
    applyFacts(core.mcId, { phone: '1' }, { source: held, at: heldAt });
    // The padding shows that a value is trimmed before it is stored.
    applyFacts(core.mcId, { phone: ' 2 ' }, { source, at });
    expect(getCompanyProfile(core.mcId).phone).toBe(isReplaced ? '2' : '1');
  });

  test('start from the settings, and nothing new raises no revision', async () => {
    const { bridge, mcId } = core;
    await setUpAs({ legal_name: 'Boreas Ltd' });
    expect(getCompanyProfile(mcId)).toMatchObject({ sources: { legal_name: { source: 'operator' } } });
    // The name is already held and the VAT number is blank, so the address is the one fact this
    // holder can add.
    const holder = { name: 'BOREAS', address: 'Valletta', vatNumber: ' ' };
    expect(await bridge.companyProfileSeedHolder(mcId, holder)).toEqual({ changed: ['registered_address'] });

    const before = rev();
    await bridge.companyProfileSeedHolder(mcId, holder);
    // The same value from another source is no news either, although its origin differs.
    overwriteFacts(mcId, [{ column: 'legal_name', value: 'Boreas Ltd', origin: { source: 'registry', at: LATE } }]);
    expect(rev()).toBe(before);

    // A blank value clears the fact together with its source, which leaves legal_name as the one
    // sourced column.
    const cleared = await bridge.companyProfileSetField(mcId, 'registeredAddress', ' ');
    expect([cleared.registeredAddress, Object.keys(cleared.sources)]).toEqual([null, ['legal_name']]);
    await expect(bridge.companyProfileSetField(mcId, 'fax', '1')).rejects.toThrow('Unknown company field: fax');
  });
});

describe('papers', () => {
  test('a paper is read once, gives its facts, and leaves them when it is removed', async () => {
    const { bridge, mcId, sandbox } = core;
    // A person's value that the paper contradicts. The certificate outranks it, so the country
    // ends as MT.
    setCompanyField(mcId, 'tax_country', 'FR');
    // The accented name and the upper-case ending test how the stored file is named: 12 hex
    // digits, the name as it was, and the ending in lower case.
    const path = await paperFile(incorporationPaper('boreas'), 'Ċertifikat.PDF');
    const added = await bridge.companyDocumentAdd(mcId, path);
    expect(added?.document).toMatchObject({ docType: 'incorporation', name: 'Certificate of Incorporation' });
    expect(added?.document.filePath).toMatch(/company\/[0-9a-f]{12}-Ċertifikat\.pdf$/);
    // The same file again is recognised, so the model's call count stays at one.
    expect(await bridge.companyDocumentAdd(mcId, path)).toMatchObject({ changed: [], parseError: null });
    expect(sandbox.model.calls).toHaveLength(1);

    const ref = added?.document.externalRef ?? '';
    await bridge.companyDocumentRemove(mcId, ref);
    // The facts outlive the paper, and their evidence still holds its reference.
    expect(await bridge.companyProfileGet(mcId)).toMatchObject({
      profile: { registrationNumber: 'C 96308', taxCountry: 'MT', sources: { tax_country: { evidence: [ref] } } },
      documents: [],
    });
  });

  test('what its manager writes gives a company neither their name nor their VAT number', async () => {
    const { bridge, mcId } = core;
    const { legalName, vatNumber } = vatPaper('management');
    // A paper of type 'other' that carries the manager's name and VAT number. Both stay with the
    // document as its facts, but neither reaches the profile.
    const agreement = { ...incorporationPaper('boreas'), docType: 'other', legalName, vatNumber };
    expect(await bridge.companyDocumentAdd(mcId, await paperFile(agreement))).toMatchObject({
      document: { facts: { legalName, vatNumber } },
      changed: [],
    });
  });

  test('a paper that cannot be read is kept; a file that is not there is refused', async () => {
    const { bridge, mcId } = core;
    const broken = join(temporaryFolder(), 'scan.heic');
    writeFileSync(broken, 'half a photo');
    expect(await bridge.companyDocumentAdd(mcId, broken)).toMatchObject({
      document: { docType: 'other', facts: null },
      parseError: expect.stringContaining('HEIC photo could not be opened'),
    });
    await expect(bridge.companyDocumentAdd(mcId, '/no/such.pdf')).rejects.toThrow(/file/);
    expect(await bridge.companyDocumentAdd(mcId)).toBeNull();
    // The unreadable photo is the one paper listed: neither the missing file nor the call without
    // a path left an entry.
    expect((await bridge.companyProfileGet(mcId)).documents).toHaveLength(1);
  });

  // The rows cover a fenced object with the country in lower case and a confidence of 7 cut to 1;
  // a country name that is no code, an unlisted type and a missing confidence, read as 0.5; a date
  // not in ISO form; and a number, which is refused as a title but turned into text for the
  // guests.
  test.each([
    ['Here:\n```json\n{"country": "mt", "confidence": 7}\n```', { country: 'MT', confidence: 1, vessel: null }],
    ['Well {"country": "Malta", "docType": "UBO"} then', { country: null, docType: 'other', confidence: 0.5 }],
    ['{"issueDate": "01/02/2026", "expiryDate": " 2027-02-01 "}', { issueDate: null, expiryDate: '2027-02-01' }],
    ['{"title": 7, "vessel": {"guests": 12}}', { title: null, vessel: { guests: '12', imo: null } }],
  ])('the reply %j', (reply, reading) => {
    expect(parseCompanyDocReply(reply)).toMatchObject(reading);
  });

  test('a reply without an object is no reading', () => {
    // Both braces are there but in the wrong order, so looking for their presence alone would not
    // do.
    expect(() => parseCompanyDocReply('} sorry {')).toThrow('The document parser returned no JSON object');
  });
});

describe('the register', () => {
  // Country and tax number are written unlike the profile's own form. The number is expected back
  // as MT27195224, without spaces and in capitals.
  const company = { name: 'BOREAS MARINE LTD.', address: 'Sliema', country: 'MLT', tax_number: 'mt 2719 5224' };

  // Builds just the parts of a verification that these tests need, hence the cast through unknown.
  function check(state: string, checks: unknown[] = []) {
    const verification: unknown = { id: 7, kind: 'registry', state, decided_at: LATE, summary: { company, checks } };
    return verification as Verification;
  }

  // Case and the company form are folded, so "Limited" equals "LTD.", but accents count. The Greek
  // names guard against a comparison that drops non-Latin letters, which would leave nothing of
  // either and call them equal. A blank on file is a gap; a blank in the register gives nothing to
  // compare.
  test.each([
    ['Boreas Marine Limited', 'BOREAS MARINE LTD.', 'same'],
    ['ΑΛΦΑ ΑΕ', 'ΒΗΤΑ ΑΕ', 'differs'],
    ['Société X', 'Societe X', 'differs'],
    [' ', 'X', 'gap'],
    ['X', ' ', 'none'],
  ])('%j against its %j: %s', (legal_name, name, state) => {
    expect(registerLines({ legal_name }, { name })[0]?.state).toBe(state);
  });

  test('fills gaps and guesses by itself, and a person’s value only when chosen', () => {
    const { mcId } = core;
    setCompanyField(mcId, 'legalName', 'Boreas');
    applyFacts(mcId, { registered_address: 'Valletta' }, { source: 'inferred', at: EARLY });
    expect(fillFromRegistry(mcId, check('declined'))).toEqual({
      changed: [],
      error: expect.stringMatching(/^No passed/),
    });
    // The verification as a whole was declined, but its registry check passed, and that is enough
    // for the register's facts to be used.
    const partly = check('declined', [{ check: 'Registry', status: 'APPROVED' }]);
    expect(fillFromRegistry(mcId, partly, { fields: [] })).toEqual({ changed: [] });
    // The address was a guess and is replaced, and the VAT number was missing. The typed name
    // stays, since nobody chose it yet.
    expect(fillFromRegistry(mcId, partly)).toEqual({ changed: ['registered_address', 'vat_number'] });

    // Field names are accepted in both spellings and the unknown 'fax' is passed over. The VAT
    // number was filled a step earlier, so the name is the one change.
    const fields = ['legalName', 'vat_number', 'fax'];
    expect(fillFromRegistry(mcId, check('approved'), { fields })).toEqual({ changed: ['legal_name'] });
    // The second entry records that a person preferred the register's name to the value already
    // there.
    const evidence = ['Company register via Didit register lookup #7', 'chosen by a person over the card’s own value'];
    expect(getCompanyProfile(mcId)).toMatchObject({ vatNumber: 'MT27195224', sources: { legal_name: { evidence } } });
  });
});

describe('the look-up', () => {
  test('runs once by itself, fills only gaps, and runs again when forced', async () => {
    const { bridge, mcId, sandbox } = core;
    await setUpAs({ legal_name: BUYERS.holding.name });
    setCompanyField(mcId, 'registeredAddress', 'Our own');
    // Without a key the first call must do nothing and leave no stamp; otherwise the second, with
    // the key back, would not run.
    await bridge.claudeClearKey();
    await lookUpWhenDue(mcId);
    await bridge.claudeSetKey(sandbox.model.apiKey);
    await lookUpWhenDue(mcId);
    expect(getCompanyProfile(mcId)).toMatchObject({
      registeredAddress: 'Our own',
      sources: { registration_number: { source: 'inferred', evidence: ['https://register.example/mt/C78215'] } },
    });
    // Opens a new gap. The automatic look-up still does not run again, and the forced one fills
    // it.
    setCompanyField(mcId, 'taxCountry', '');
    await lookUpWhenDue(mcId);
    expect(sandbox.model.calls).toHaveLength(1);
    expect(await bridge.companyProfileEnrich(mcId)).toMatchObject({ changed: ['tax_country'] });
  });

  test('needs a source, and an unsure answer gives no number or date', async () => {
    const { bridge, mcId, sandbox } = core;
    await setUpAs({ legal_name: 'Boreas' });
    // Confidence 0.55 lies below the limit of 0.6, so these numbers must be dropped even once the
    // answer cites a page.
    const numbers = { registration_number: 'C 1', vat_number: BUYERS.holding.vatId };
    const answer = { ...numbers, website: 'boreas.example', country: 'Malta', confidence: 0.55 };
    // This answer cites no page, and with no VAT number on file VIES cannot vouch for it, so the
    // whole answer is discarded.
    sandbox.model.script('register look-up', () => answer);
    const nothing = { ok: false, message: 'Nothing new was found in the registers' };
    expect(await aiForce({ task: 'intel.company', mcId })).toEqual(nothing);

    sandbox.model.script('register look-up', () => citing({ url: 'https://a.example', title: 'A' }, answer));
    // Now there is a source. The numbers go for lack of confidence and "Malta" is no country code,
    // which leaves the website.
    expect(await bridge.companyProfileEnrich(mcId)).toMatchObject({ changed: ['website'] });
  });

  test('takes the address from VIES where the model found nothing', async () => {
    core.sandbox.vies.register(BUYERS.boreas);
    await setUpAs({ legal_name: 'Boreas', vat_number: BUYERS.boreas.vatId });
    const found = await core.bridge.companyProfileEnrich(core.mcId);
    // The confirmation by VIES is the one source here, and it is enough for the address to be
    // taken.
    expect(found).toMatchObject({ changed: ['registered_address'], sources: ['VIES'] });
  });

  test('of another device is taken as it is, and none is due afterwards', async () => {
    await setUpAs({ legal_name: 'Boreas' });
    // The name is already held and is ignored. The country is an object where text belongs, and
    // must come out as no value instead of an error.
    adoptCompanyInference(core.mcId, { legalName: 'Other', website: 'boreas.example', country: { no: 'text' } });
    await lookUpWhenDue(core.mcId);
    expect(getCompanyProfile(core.mcId)).toMatchObject({ legalName: 'Boreas', website: 'boreas.example' });
    // Adopting the result stamped the company, so the automatic look-up made no call.
    expect(core.sandbox.model.calls).toEqual([]);
  });
});

describe('the kind', () => {
  test('is judged on the last year’s movements and on what the company owns', async () => {
    const { mcId } = core;
    // The first date falls one day outside the twelve months, so four of the five movements count:
    // one with Yard and three with Port.
    const dates = ['2025-06-14', '2025-06-15', '2025-06-18', '2026-06-15', '2026-09-01'];
    upsertTransactions(
      mcId,
      dates.map((date, id) => bankTransaction({ id, date, partnerName: id > 1 ? 'Port' : 'Yard' })),
    );
    // Three movements date from before 2026, and one of them is too old, hence Fuel ×2. The
    // missing direction appears as "(?)".
    sql("UPDATE bank_transactions SET category = iif(date < '2026', 'Fuel', NULL), direction = NULL").run();
    // The relation without a label is counted among the two companies but cannot be named.
    for (const toLabel of ['Aurelia', null]) saveRecord(mcId, 'relation', { body: { kind: 'owns', toLabel } });
    expect((await typeEvidence(mcId)).slice(-4)).toEqual([
      'It owns 2 other companies: Aurelia',
      'Bank movements in the last 12 months: 4',
      'Most frequent categories: Fuel (?) ×2',
      'Most frequent counterparties: Port ×3, Yard ×1',
    ]);
  });

  test('is asked for again only when forced or the evidence has changed, and a bad answer changes nothing', async () => {
    const { bridge, mcId, sandbox } = core;
    // The type is brought to lower case. Of the reasons, the number and the empty text are
    // dropped, line breaks are folded, and the first four that remain are kept, so 'f' is cut. The
    // missing confidence becomes 0.5.
    sandbox.model.script('company kind', () => ({ type: 'HOLDING', reasons: [' a\n b ', 7, '', 'c', 'd', 'e', 'f'] }));
    const suggestion = { entityType: 'holding', confidence: 0.5, reasons: ['a b', 'c', 'd', 'e'] };
    expect(await suggestCompanyType(mcId)).toMatchObject({ profile: { entityType: 'holding', suggestion } });
    // The evidence has not changed, so the stored suggestion serves and the model is not asked.
    await suggestCompanyType(mcId);
    expect(sandbox.model.calls).toHaveLength(1);

    // Not a kind that is accepted. The earlier suggestion has to survive beside the error.
    sandbox.model.script('company kind', () => ({ type: 'yacht' }));
    const refused = { profile: { suggestion }, error: 'The AI gave no usable answer — try again.' };
    expect(await bridge.accountProfileSuggest(mcId)).toMatchObject(refused);
    // A new website changes the evidence, so the unforced call asks again and meets the bad
    // answer.
    setCompanyField(mcId, 'website', 'boreas.example');
    expect(await suggestCompanyType(mcId)).toMatchObject(refused);
  });
});
