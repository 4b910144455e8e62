/*
 * Exercises the VAT assessment from stored invoices to the answers a person sees. A typical test
 * seeds a company, its invoices and sometimes payments, lets a pass judge them, then reads the
 * outcome through the bridge or straight from the tables. Invoices written by the fixtures need a
 * pass or an assessment before they have an answer, while overrides and profile changes made
 * through the bridge show in the next read. Several tests change the state step by step, so the
 * order of their statements is part of what they check.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { saveRecord } from '#core/sharing/records/local';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank, column, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startSignedIn } from '#testing/sign-in';
import { startVaultDevices } from '#testing/vault';
import { runVatBatch, runVatPass } from '../passes';
import { saveVatProfile } from '../profile';
import { assessCompany } from '.';

/**
 * Signs in as a manager and gives the company the name and VAT number that the fixtures use, then
 * saves a charter profile for it. Without these, an invoice could not be told to be the company's
 * own.
 */
async function startCharterCompany() {
  const { bridge, mcId } = await startSignedIn({ as: 'manager' });
  // REPLACE makes this work whether or not signing in has already stored a row for the company.
  sql('INSERT OR REPLACE INTO company_profile (managed_client_id, legal_name, vat_number) VALUES (?, ?, ?)').run(
    mcId,
    CHARTER_COMPANY.name,
    CHARTER_COMPANY.vatId,
  );
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  return { bridge, mcId };
}

test('an answer is rewritten only when its inputs change, and goes with its document', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const id = addReadInvoice(mcId);
  await runVatPass(mcId);
  // The pass has just judged the invoice, so assessing the company again finds nothing to rewrite
  // and counts 0.
  expect(await assessCompany(mcId)).toBe(0);
  expect(column('SELECT vat_claim_flags FROM parsed_invoices')).toEqual(['["vat:refund","route:refund-8th:HR"]']);

  // The two calls add up: the second sends a reason alone, and the share of 50 from the first must
  // survive it. Half of the 250 VAT gives the 125 below.
  await bridge.vatDocOverrideSet(id, { deductiblePct: 50 });
  await bridge.vatDocOverrideSet(id, { reason: 'half private' });
  // toMatchObject compares the length of arrays, so the empty object stands for a second entry
  // that must exist, whatever it holds.
  expect(await bridge.vatDetermination(id)).toMatchObject({
    totals: { refundable: 125 },
    history: [{ status: 'refund' }, {}],
  });
  // An empty lineNature and a null share take the decisions back. The reason set before does not
  // keep the row alive by itself, so the override disappears.
  await bridge.vatDocOverrideSet(id, { lineNature: {}, deductiblePct: null });
  expect(column('SELECT invoice_id FROM vat_doc_overrides')).toEqual([]);

  sql('DELETE FROM parsed_invoices').run();
  // A document that is gone reads as null, while an attempt to change it gives an error result and
  // does not throw.
  expect(await bridge.vatDetermination(id)).toBeNull();
  expect(await bridge.vatDocOverrideSet(id, {})).toEqual({ ok: false, error: 'No such document' });
});

test('a document is judged again when anything has changed that its answer is made from, and only then', async () => {
  const { mcId } = await startCharterCompany();
  const other = addBank('Another company');
  const id = addReadInvoice(mcId);
  const transferId = addPayment(mcId, 'p1', 1250);
  // Returns a function, so that the statement runs in its turn in the loop and not while the list
  // is being built.
  const change = (text: string) => () => void sql(text).run();
  // The changes pile up and are never undone, so their order matters. The link comes first, so
  // that the two updates of the bank transaction touch a payment that belongs to the invoice.
  const changes = [
    () =>
      insertRow('document_links', {
        managed_client_id: mcId,
        transfer_id: transferId,
        invoice_id: id,
        role: 'invoice',
      }),
    change("UPDATE bank_transactions SET category = 'Fuel & bunkering'"),
    change("UPDATE bank_transactions SET direction = 'in'"),
    change("UPDATE parsed_invoices SET parsed_json = json_set(parsed_json, '$.total', 1)"),
    change("UPDATE parsed_invoices SET fiscal_verdict = 'invalid'"),
    change("UPDATE parsed_invoices SET vat_claim_reason = 'A colleague’s'"),
    change("INSERT INTO vies_checks (vat_id, valid, checked_at) VALUES ('HR69435151530', 0, '2026-06-01')"),
    change("UPDATE company_profile SET legal_name = 'Another name'"),
    change(`INSERT INTO company_profile (managed_client_id, legal_name) VALUES (${other}, 'Its sister')`),
    change(
      `INSERT INTO bank_wallets (managed_client_id, accounts) VALUES (${mcId}, '[{"iban":"MT84MALT011000012345MTLCAST001S"}]')`,
    ),
    change("UPDATE vat_profiles SET body = json_set(body, '$.deduction', 'none')"),
    change(`INSERT INTO vat_doc_overrides (invoice_id, managed_client_id, deductible_pct) VALUES (${id}, ${mcId}, 0)`),
    change("UPDATE vat_judged_from SET hash = 'of an earlier release'"),
    change('DELETE FROM vat_determinations'),
  ];
  // Gives the invoice its first answer, so that the loop starts from a settled state.
  await runVatPass(mcId);
  for (const [index, make] of changes.entries()) {
    // Of other inputs, which only a new look can tell.
    sql("UPDATE vat_determinations SET inputs_hash = 'others'").run();
    // The hash was just spoilt, so any fresh look at the document would rewrite its answer and
    // count 1. A 0 therefore proves that the document was not even looked at.
    expect(await assessCompany(mcId), `before change ${index}`).toBe(0);
    make();
    // Counts 1 because the change led to a new look, which then found the spoilt hash. This holds
    // even for a change that leaves the outcome as it was, so the test does not depend on what
    // each change does to the VAT.
    expect(await assessCompany(mcId), `after change ${index}`).toBe(1);
  }
});

test('a claim that a colleague’s older copy has replaced is put right', async () => {
  const { mcId } = await startCharterCompany();
  const id = addReadInvoice(mcId);
  await assessCompany(mcId);
  // Reads the copy of the answer that is kept on the invoice row itself, apart from the one in
  // vat_determinations.
  const claim = () =>
    sql('SELECT vat_claim_status, vat_claimable, vat_claim_reason FROM parsed_invoices WHERE id = ?').get(id);
  const own = claim();
  // Overwrites the copy alone. The determination and its inputs stay as they were, so the
  // assessment must notice the difference on the invoice row.
  sql(
    "UPDATE parsed_invoices SET vat_claim_status = 'pending', vat_claimable = 0, vat_claim_reason = 'To check'",
  ).run();
  await assessCompany(mcId);
  expect(claim()).toEqual(own);
});

test('what a colleague decides on another device counts here too', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const id = addReadInvoice(mcId, { documentType: 'receipt', buyer: null, net: 50 });
  sql("UPDATE parsed_invoices SET capability_id = 'c1'").run();
  const { updatedBy } = await core.bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  expect(updatedBy).toBe(DEMO_PEOPLE.manager.name);
  // Carries the state from the current device to B and reads the answer there. The wait for the
  // background work is needed because B judges after the pull has returned. It leaves B as the
  // current device.
  const statusOnOther = async () => {
    await push();
    on('B');
    await pull();
    await backgroundIdle();
    return column('SELECT status FROM vat_determinations');
  };
  const first = await statusOnOther();
  // The helper ended on B, so without this the override would be made on the device that is meant
  // to receive it.
  on('A');
  await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  // A share of 0 turns the refund into not-recoverable on B, which received the decision and not
  // just the document.
  expect([first, await statusOnOther()]).toEqual([['refund'], ['not-recoverable']]);
});

test('a supplier rule settles an unclear line, and the payment’s label follows', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const vendor = { name: 'Jadran d.o.o.', countryCode: 'HR', vatId: 'HR69435151530' };
  // A description that says nothing of what was bought, so that the nature of the line stays open.
  const id = addReadInvoice(mcId, { vendor, line: 'Item 7' });
  insertRow('document_links', {
    managed_client_id: mcId,
    transfer_id: addPayment(mcId, 'p1', 1250),
    invoice_id: id,
    role: 'invoice',
  });
  // The supplier's usual category, stored under its name in capitals. It is enough for a proposal,
  // but not for an answer.
  insertRow('counterparties', {
    tolvik_uid: 'c1',
    name: 'JADRAN D.O.O.',
    enrichment: '{"defaultCategory":"Fuel & bunkering"}',
  });
  await runVatPass(mcId);
  expect(await bridge.vatLineAnswers(mcId)).toMatchObject({ p1: { label: 'To check', tone: 'warn' } });
  expect(await bridge.vatSuggest(id)).toMatchObject({
    inDoubt: true,
    proposal: { nature: 'fuel', lines: [0], outcome: { status: 'refund' } },
  });

  // This rule and the next have different names and write the number differently, yet they mean
  // one supplier. The second must replace the first, or two rules would be listed below.
  await bridge.vatSupplierRuleSet(mcId, { name: 'Its old name', vat: 'hr 69435151530' }, 'repair');
  await bridge.vatSupplierRuleSet(mcId, { name: vendor.name, vat: vendor.vatId }, 'berth');
  // Saving the profile again does not lose the rule, and the array of one entry shows that the
  // repair rule is gone.
  expect((await bridge.vatProfileSave(mcId, MALTESE_CHARTER)).supplierRules).toMatchObject([{ nature: 'berth' }]);
  // Empty dates mean no limit. The €250 is the VAT within the payment of 1,250, a quarter of the
  // net 1,000.
  expect(await bridge.vatLineAnswers(mcId, '', '')).toMatchObject({ p1: { label: 'Refund · HR €250', tone: 'rose' } });
  expect(await bridge.vatLineAnswers(mcId, '2026-01-01')).toEqual(await bridge.vatLineAnswers(mcId));
  // A name of spaces with no VAT number identifies nobody, so no rule can be stored for it.
  expect(await bridge.vatSupplierRuleSet(mcId, { name: '  ' }, 'berth')).toEqual({
    ok: false,
    error: 'Which supplier?',
  });
});

test('what a shop abroad sells with its VAT may be parts, though it is filed with the repairs', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const vendor = { name: 'Jadran d.o.o.', countryCode: 'HR', vatId: 'HR69435151530' };
  const item = { total: 1000, vatRate: 25, category: 'Maintenance & repairs' } as const;
  // Uses the description as the invoice number too, which keeps the invoices of the same supplier
  // and amount apart.
  async function suggestionFor(description: string) {
    const id = addReadInvoice(mcId, { vendor, invoiceNumber: description, lineItems: [{ ...item, description }] });
    await runVatPass(mcId);
    return bridge.vatSuggest(id);
  }
  expect(await suggestionFor('Škopac inox')).toMatchObject({
    current: { review: [expect.stringContaining('HR VAT is due for goods')] },
    proposal: null,
    toSay: [0],
  });
  // Here the description itself speaks of a repair. The invoice still needs a review, but there is
  // no line whose nature has to be told.
  expect(await suggestionFor('Engine repair')).toMatchObject({
    current: { review: [expect.stringContaining('ask the supplier for a corrected invoice')] },
    toSay: [],
  });
  // A wrong answer can be taken back where it shows.
  await bridge.vatSupplierRuleSet(mcId, { name: vendor.name, vat: vendor.vatId }, 'repair', null);
  // The rule is returned together with the line it applies to, and the line stays in toSay
  // although a rule now covers it.
  expect(await suggestionFor('Škopac inox 12 mm')).toMatchObject({
    inDoubt: true,
    rule: { nature: 'repair' },
    toSay: [0],
  });
});

test('the latest supplier rule holds, however the supplier’s name was written before', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const suggestionFor = (name: string | null) =>
    bridge.vatSuggest(addReadInvoice(mcId, { vendor: { name, countryCode: 'HR' }, line: 'Item 7' }));
  // The first pair differs in case and in the legal form. In the second the capitals also lose the
  // accent, so comparing in lower case alone would not match them.
  for (const [before, now] of [
    ['Jadran d.o.o.', 'JADRAN'],
    ['Μαρίνα', 'ΜΑΡΙΝΑ'],
  ] as const) {
    await bridge.vatSupplierRuleSet(mcId, { name: before }, 'fuel');
    expect(await suggestionFor(now)).toMatchObject({ rule: { nature: 'fuel' } });
    // Set under the new spelling, this must overwrite the rule stored under the old one. If both
    // were kept, the older could still be found.
    await bridge.vatSupplierRuleSet(mcId, { name: now }, 'berth');
    expect(await suggestionFor(now)).toMatchObject({ rule: { nature: 'berth' } });
  }
  const { supplier } = (await suggestionFor(null)) ?? {};
  // An invoice without a supplier name still yields a supplier object, or the expectation would
  // fail on undefined. Setting a rule for it is refused.
  expect(supplier && (await bridge.vatSupplierRuleSet(mcId, supplier, 'berth'))).toMatchObject({ ok: false });
});

test('what a supplier sells that bears the yacht’s name, or debits the company’s account, is none of the company’s sales', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const namesake = { name: 'Marina Aurora d.o.o.', countryCode: 'HR', vatId: 'HR69435151530' };
  // Makes the yacht's name the company's legal name, so that a supplier with "Aurora" in its name
  // resembles the company.
  sql("UPDATE company_profile SET legal_name = 'M/Y Aurora'").run();
  const iban = 'MT84MALT011000012345MTLCAST001S';
  insertRow('bank_wallets', { managed_client_id: mcId, accounts: JSON.stringify([{ iban }]) });
  const buyer = { name: 'Capt. Callum Reid' };
  // A direct debit prints the customer's account, so the reader may file the company's own IBAN
  // under the supplier.
  const debited = { vendor: { name: 'Telecom', iban } };
  const numberedAsUs = (name: string) => ({ vendor: { name, countryCode: 'MT', vatId: CHARTER_COMPANY.vatId } });
  // Each entry holds the facts of an invoice, the direction expected and, where a payment is
  // linked, which way the money went. Several entries differ in the payment or the buyer alone,
  // which shows what tips the balance.
  const papers: [Parameters<typeof addReadInvoice>[1], 'purchase' | 'sale', paid?: 'in' | 'out'][] = [
    [{ vendor: { name: 'Aurora Sails', countryCode: 'MT' }, buyer }, 'purchase', 'out'],
    [{ vendor: namesake, buyer }, 'purchase'],
    [{ vendor: namesake }, 'purchase'],
    [{ vendor: namesake, buyer: null, documentType: 'receipt' }, 'purchase'],
    [debited, 'purchase'],
    [{ ...debited, buyer }, 'purchase', 'out'],
    [{ ...debited, buyer, documentType: 'credit_note' }, 'purchase', 'out'],
    [{ vendor: { name: 'Our booking office', iban }, buyer }, 'sale'],
    // An operator may write the company's own invoice, and pay it.
    [{ vendor: { name: 'Charter Operations', iban } }, 'sale', 'in'],
    [{ vendor: CHARTER_COMPANY, buyer: namesake }, 'sale'],
    // The reader took the customer's number for the supplier's.
    [numberedAsUs('Sliema Marine'), 'purchase'],
    [{ ...numberedAsUs('Sliema Marine'), buyer }, 'purchase', 'out'],
    [{ ...numberedAsUs('Our trading name'), buyer }, 'sale'],
    [numberedAsUs('Our trading name'), 'sale', 'in'],
    // It took the seller for the buyer, or this is a sale, matched to what was given back.
    [{ vendor: CHARTER_COMPANY, buyer: namesake }, 'purchase', 'out'],
  ];
  // The index gives each invoice its own number, from 2026-100 on, so that papers with equal
  // amounts are not taken for one another. Payments are linked before the pass, as the direction
  // may hang on them.
  const ids = papers.map(([facts, , direction], index) => {
    const id = addReadInvoice(mcId, { ...facts, invoiceNumber: `2026-${index + 100}` });
    if (direction) linkDocument(id, addPayment(mcId, `payment ${index}`, 1250, { direction }));
    return id;
  });
  await runVatPass(mcId);
  const directions = await Promise.all(ids.map(async (id) => (await bridge.vatDetermination(id))?.direction));
  expect(directions).toEqual(papers.map(([, direction]) => direction));
  // The last paper names the company as seller but was paid by it. It counts as a purchase, and
  // the summary asks a person to check.
  const { summary } = (await bridge.vatDetermination(ids.at(-1) ?? 0)) ?? {};
  expect(summary).toMatch(/^To check: Names the company as the seller, but the money went the other way/);
});

test('an invoice to the company under a number that nobody knows waits for a person, or for that registration', async () => {
  const { bridge, mcId } = await startCharterCompany();
  // A sister company that bears the yacht's name, too.
  addBank('M/Y Aurora', { tolvik_uid: null, vat_number: 'MT16171823' });
  const croatian = { country: 'HR', vatNumber: 'HR94577403194' };
  // The right name with a foreign number that the profile does not list: the name alone does not
  // settle it.
  const id = addReadInvoice(mcId, { buyer: { ...CHARTER_COMPANY, vatId: croatian.vatNumber } });
  await runVatPass(mcId);
  expect((await bridge.vatDetermination(id))?.summary).toMatch(
    /^To check: addressed to .* HR94577403194, which is not in the company’s VAT profile/,
  );
  await bridge.vatDocOverrideSet(id, { deductiblePct: 100 });
  // With no registration in that country the VAT comes back by refund. The same 250 moves to the
  // local return below, once the registration is in the profile.
  expect((await bridge.vatDetermination(id))?.summary).toBe('250.00 EUR recoverable by refund from HR.');
  // Takes the decision back, so that the later answer comes from the registration and not from the
  // person.
  await bridge.vatDocOverrideSet(id, { deductiblePct: null });
  // A sister company's, which only has the same office.
  const address = `c/o ${CHARTER_COMPANY.name}, Marina Street, Sliema`;
  const sister = addReadInvoice(mcId, { buyer: { name: 'Boreas Charter', vatId: 'MT15512628', address } });
  await runVatPass(mcId);
  expect((await bridge.vatDetermination(sister))?.summary).toBe('No VAT.');
  const profile = { ...MALTESE_CHARTER, registrations: [croatian] };
  await bridge.vatProfileSave(mcId, profile);
  expect((await bridge.vatDetermination(id))?.summary).toBe('250.00 EUR deductible in the HR return.');

  // What an earlier version had judged, which knew the company by one number.
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  // Clears what was remembered of the company and stores the profile directly, not through the
  // bridge. The pass that follows must then judge the invoice anew.
  sql("DELETE FROM settings WHERE key GLOB 'fiscal_company:*'").run();
  saveVatProfile(mcId, profile, 'Ana');
  await runVatPass(mcId);
  expect((await bridge.vatDetermination(id))?.summary).toBe('250.00 EUR deductible in the HR return.');
});

test('an invoice that lacks the company’s name waits for a person, unless it tells whose it is', async () => {
  const { bridge, mcId } = await startCharterCompany();
  addLocalBank('Aurora');
  const names = ['M/Y Aurora', 'S/Y Mistral, c/o Boreas Marine Ltd', 'Capt. Callum Reid'];
  const others = [{ name: 'Boreas Marine' }, { name: 'Red Sky Ltd', vatId: 'HR94577403194' }];
  // A number of "N/A" must count as none. These invoices are still asked about, while the one
  // below with a real foreign number is taken as another company's.
  const ours = names.map((name) => ({ name, vatId: 'N/A' }));
  // The invoices are added in the order of the lists, so reading them by id gives the answers in
  // that order. The id kept is that of the first, which names the yacht.
  const [first = 0] = [...ours, ...others].map((buyer) => addReadInvoice(mcId, { buyer }));
  const answers = async () => {
    await runVatPass(mcId);
    return column('SELECT vat_claim_reason FROM parsed_invoices ORDER BY id');
  };
  const asked = names.map((name) => `To check: addressed to “${name}”, not Aurora Yachting`);
  expect(await answers()).toEqual([...asked, 'No VAT.', 'No VAT.']);
  await bridge.vatDocOverrideSet(first, { deductiblePct: 100 });
  expect(await bridge.vatDetermination(first)).toMatchObject({ status: 'refund' });

  // A manager's office also keeps what its clients have bought.
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'management_services' });
  // The set folds five equal answers into one, so a single invoice that still waited for a person
  // would show.
  expect(new Set(await answers())).toEqual(new Set(['No VAT.']));
});

test('one under reverse charge that names only the yacht is deducted once a person says so', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const id = addReadInvoice(mcId, { ...LEGAL_FEES, buyer: { name: 'M/Y Aurora' } });
  linkDocument(id, addPayment(mcId, 'law', 1000));
  await runVatPass(mcId);
  expect(await bridge.vatDetermination(id)).toMatchObject({ status: 'review' });
  await bridge.vatDocOverrideSet(id, { deductiblePct: 100 });
  // The tax is both owed and deducted: 18% of 1,000 gives 180 on each side, which cancel out.
  expect(await bridge.vatDetermination(id)).toMatchObject({
    status: 'claimable',
    totals: { selfAssessedOutput: 180, selfAssessedInput: 180 },
  });
});

test('an invoice to the company’s everyday name is its own, whatever its bank account is called on this Mac', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const card = JSON.stringify({ identity: { display_name: 'M/Y Mistral' } });
  sql('INSERT OR REPLACE INTO company_cards (company_uid, managed_client_id, card) VALUES (?, ?, ?)').run(
    DEMO_COMPANIES.aurelia.uid,
    mcId,
    card,
  );
  // Changes the label to something unlike the buyer's name, so that a match can come from the
  // company card alone.
  await bridge.updateManagedClient(mcId, { label: 'Main account' });
  const id = addReadInvoice(mcId, { buyer: { name: 'M/Y Mistral' } });
  await runVatPass(mcId);
  expect((await bridge.vatDetermination(id))?.summary).toBe('250.00 EUR recoverable by refund from HR.');
});

test('an invoice to a sister company waits for a person, though its name begins with the company’s', async () => {
  const { bridge, mcId } = await startCharterCompany();
  // The names differ from the company's by a number, a Roman numeral or one more word. Dropping
  // such endings as if they were a legal form would deduct another company's VAT.
  const sisters = [
    'Aurora Yachting 2 Ltd',
    'Aurora Yachting II Ltd',
    'Aurora Yachting V Ltd',
    'Aurora Yachting Charter S.r.l.',
  ];
  // Makes the sisters known as companies of their own, which the expected message relies on when
  // it says "another company".
  for (const name of sisters) addLocalBank(name);
  // The first two are the company's own, in spite of the capitals, the spelled-out legal form and
  // the yacht placed before the office. The sisters must wait.
  const names = ['AURORA YACHTING LIMITED', 'M/Y Boreas c/o Aurora Yachting', ...sisters];
  const ids = names.map((name) => addReadInvoice(mcId, { buyer: { name } }));
  await runVatPass(mcId);
  const deducted = '250.00 EUR recoverable by refund from HR.';
  const asked = sisters.map((name) => expect.stringContaining(`To check: Addressed to ${name}, another company`));
  expect(column('SELECT vat_claim_reason FROM parsed_invoices ORDER BY id')).toEqual([deducted, deducted, ...asked]);
  await bridge.vatDocOverrideSet(ids.at(-1) ?? 0, { deductiblePct: 100 });
  expect((await bridge.vatDetermination(ids.at(-1) ?? 0))?.summary).toBe(deducted);

  // A company that is here twice has a number behind its name.
  sql("UPDATE company_profile SET legal_name = 'Aurora Yachting (2)'").run();
  // Now another company has the plain name and this one the name with "(2)". The invoice to the
  // plain name must still be deducted, so a number in brackets is not read like the bare 2 of a
  // sister.
  addLocalBank('Aurora Yachting');
  await runVatPass(mcId);
  expect((await bridge.vatDetermination(ids[0] ?? 0))?.summary).toBe(deducted);
});

test('a manager deducts nothing of what a client bought, to whom it only passes on the post', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const office = CHARTER_COMPANY.name;
  // In the first name somebody else stands before "c/o". In the other two nobody but the office is
  // named, so the purchase is its own.
  const names = [`M/Y Boreas c/o ${office}`, `${office}, attn. Ana Marin`, `c/o ${office}`];
  const ids = names.map((name) => addReadInvoice(mcId, { buyer: { name } }));
  const deducted = async () => {
    await runVatPass(mcId);
    const answers = await Promise.all(ids.map((id) => bridge.vatDetermination(id)));
    return answers.map((answer) => answer?.totals.refundable);
  };
  // Of a charter company, it is her own yacht.
  expect(await deducted()).toEqual([250, 250, 250]);
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, activity: 'management_services' });
  // For a manager the yacht before "c/o" is a client, and its 250 falls to 0. The other two stay
  // at 250.
  expect(await deducted()).toEqual([0, 250, 250]);
});

test('a supplier rule beyond the last that is kept is refused, while the others can be changed', async () => {
  const { bridge, mcId } = await startCharterCompany();
  const rule = { nature: 'fuel', vat: null, note: null, setBy: null, setAt: '2026-06-01' } as const;
  // Fills the list to its limit, so that one more supplier is too many but a change to "Supplier
  // 7" adds no entry.
  const supplierRules = range(500).map((index) => ({ ...rule, name: `Supplier ${index}` }));
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, supplierRules });
  expect(await bridge.vatSupplierRuleSet(mcId, { name: 'Jadran' }, 'berth')).toMatchObject({ ok: false });
  expect(await bridge.vatSupplierRuleSet(mcId, { name: 'Supplier 7' }, 'berth')).toEqual({ ok: true });
});

test('a person who may not add documents cannot change their VAT', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ as: 'crew' });
  sandbox.network.directory.membership(DEMO_PEOPLE.crew, DEMO_COMPANIES.aurelia).abilities = ['docs.read'];
  // The rights were changed at the directory's end, and the refresh brings them to this device
  // before the calls are made.
  await bridge.companiesRefresh();
  const refused = { ok: false, error: expect.any(String) };
  expect(await bridge.vatDocOverrideSet(addReadInvoice(mcId), { deductiblePct: 100 })).toEqual(refused);
  expect(await bridge.vatTxnTypeSet(mcId, 'p1', 'loan')).toEqual(refused);
  expect(await bridge.vatSupplierRuleSet(mcId, { name: 'Jadran' }, 'berth')).toEqual(refused);
});

test('the profile is read from the records until a person saves one', async () => {
  const { bridge } = await startOfflineCore();
  const mcId = addBank('Aurora Yachting');
  addReadInvoice(mcId);
  await runVatPass(mcId);
  // One invoice is not enough to conclude where the company is established or what its number is.
  expect((await bridge.vatProfileGet(mcId)).profile).toMatchObject({ establishment: null, registrations: [] });

  addReadInvoice(mcId);
  await runVatPass(mcId);
  saveRecord(mcId, 'vessel_particulars', { body: { use: 'Commercial' } });
  // Setting a rule stores something in the profile without confirming it: the rest is still drawn
  // from the records, as the next expectation shows.
  await bridge.vatSupplierRuleSet(mcId, { name: 'Jadran' }, 'berth');
  expect(await bridge.vatProfileGet(mcId)).toMatchObject({
    confirmed: false,
    profile: {
      establishment: 'MT',
      deduction: 'full',
      registrations: [{ vatNumber: 'MT12345634' }],
      supplierRules: [{ name: 'Jadran' }],
    },
  });

  // The share of 140 is cut to 100, "el", the VAT prefix of Greece, becomes GR, and the country
  // written as a word is dropped. The supplier rule was not sent, yet it is kept.
  const saved = await bridge.vatProfileSave(mcId, {
    proRataPct: 140,
    registrations: [{ country: 'el' }, { country: 'Greece' }],
  });
  expect(saved).toMatchObject({
    source: 'operator',
    proRataPct: 100,
    registrations: [{ country: 'GR' }],
    supplierRules: [{}],
  });
});

test('an answer follows the company’s kind, whoever says it', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ as: 'manager' });
  addReadInvoice(mcId, { buyer: { name: 'Aurelia Yachting Ltd' } });
  // Runs a sync and then moves the clock on by two seconds, as the answer follows a change of the
  // company's kind only after some delay.
  const claim = async () => {
    await clock.run(bridge.syncLogNow(null));
    await clock.advance(2 * SECOND_MS);
    return column('SELECT vat_claim_status FROM parsed_invoices');
  };
  await bridge.accountProfileSet(mcId, { entityType: 'shore' });
  expect(await claim()).toEqual(['pending']);

  // The date lies far ahead, so that this state is newer than the one just set on this device.
  const state = { body: { entityType: 'holding' }, client_updated_at: '2099-01-01T00:00:00.000Z' };
  sandbox.network.log.write(DEMO_COMPANIES.aurelia.uid, { type: 'rec.account_profile', object: 'qz:rec:a1', state });
  expect(await claim()).toEqual(['none']);
});

test('a batch counts the answers it changed, and a second one at the same time does nothing', async () => {
  await startOfflineCore();
  const mcId = addBank();
  addReadInvoice(mcId);
  // Both calls are made before either is awaited, so the second arrives while the first is still
  // running.
  const [first, second] = await Promise.all([runVatBatch(mcId), runVatBatch(mcId)]);
  expect(first.updated).toBe(1);
  // Its zeros do not mean that the work is finished, and done stays false so that a caller can
  // tell the difference.
  expect(second).toEqual({ parseRemaining: 0, errorRemaining: 0, checkRemaining: 0, updated: 0, done: false });
});

test('recalculating reaches the documents of each of the company’s banks', async () => {
  const { bridge } = await startOfflineCore();
  const banks = [addBank(), addBank('Second bank')];
  for (const bank of banks) addReadInvoice(bank);
  // Names the first bank alone. The check below that both invoices have a date of checking shows
  // that the second bank was reached as well.
  expect(await bridge.vatRecompute(banks[0] ?? 0, { resetChecks: true })).toMatchObject({ checkRemaining: 0 });
  expect(column('SELECT fiscal_checked_at IS NOT NULL FROM parsed_invoices')).toEqual([1, 1]);
});
