/*
 * Runs the company card through a signed-in core against a sandbox of the network service, from
 * the first read to edits, conflicts, refusals, rights and the VAT profile that follows the card.
 * A typical test starts with `startWithCard`, changes the card at the service or edits it through
 * the bridge, and then compares the view here with what `served` finds there. Time stands under
 * the test's control: work that waits for a timer needs `clock.advance` or `clock.run`, and
 * `backgroundIdle` must follow before the result is looked at. Tests of waiting edits also depend
 * on who is signed in, since an unsent edit belongs to its author.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { updateSession } from '#core/identity/session-store';
import { sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { companyOf } from '#core/vat/company-identity';
import { isCompany } from '#core/vat/company-names';
import { getVatProfile } from '#core/vat/profile';
import { AURELIA_FRENCH_VAT, seedCompanyCards } from '#sandbox/demo/company-cards';
import { DEMO_COMPANIES, type DemoPersonName } from '#sandbox/demo/people';
import { BUYERS } from '#sandbox/model/samples/parties';
import type { CardOp, CardView } from '#shared/company/card/records';
import { DAY_MS, localDay, MINUTE_MS, SECOND_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { insertRow } from '#testing/fixtures/store';
import { addReadInvoice, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { classifyAnswer, refusalWords } from './model/answers';
import { installCompanyCard } from './timers';

const AURELIA = DEMO_COMPANIES.aurelia.uid;
const PHONE = 'contact.phone';
const PATCH = `PATCH /quendrill/${AURELIA}/company-card`;
const GET = `GET /quendrill/${AURELIA}/company-card`;

const set = (path: string, value: string | null): CardOp => ({ kind: 'set', path, value });
/**
 * Reads the service's own copy, which tells an edit that arrived there from one that is merely
 * shown here.
 */
const served = ({ sandbox }: SignedInCore) => sandbox.network.cards.of(AURELIA);

/**
 * The cards are seeded before the sign-in, and the first read and the work it sets off are
 * finished on return. A test that needs a Mac which has not read a card yet calls `startSignedIn`
 * itself.
 */
async function startWithCard(as: DemoPersonName = 'manager'): Promise<SignedInCore> {
  const core = await startSignedIn({ as, prepare: seedCompanyCards });
  await core.bridge.companyCardRefresh(core.mcId);
  await backgroundIdle();
  return core;
}

test('a card is read once, mirrored, and then rests', async () => {
  const { bridge, mcId, sandbox, clock } = await startWithCard();
  const view = await bridge.companyCardGet(mcId);
  expect(view).toMatchObject({ mode: 'live', full: true, pending: 0, card: { verification: { status: 'verified' } } });
  expect(view.logo).toMatch(/^data:image\/png;base64,/);
  expect(get(mcId)).toMatchObject({ vat_number: BUYERS.aurelia.vatId, vat_country: 'MT' });
  const { profile } = await bridge.companyProfileGet(mcId);
  expect(profile.sources).toMatchObject({ legal_name: { source: 'registry' }, phone: { source: 'operator' } });
  // The refresh at the start, the view and the profile together cost one request, so both were
  // answered from the mirror.
  expect(sandbox.requests(GET)).toHaveLength(1);

  // `rev` tells whether the profile row was written again. Neither an unchanged card nor a change
  // to a part that the row does not hold may raise it.
  const rev = () => sql('SELECT rev FROM company_profile WHERE managed_client_id = ?').pluck().get(mcId);
  const before = rev();
  // After 15 seconds a look at the card asks the service again in the background. The answer is
  // 304, so the mirrored copy stays.
  await clock.advance(15 * SECOND_MS);
  await bridge.companyCardGet(mcId);
  await backgroundIdle();
  expect(sandbox.requests(GET).at(-1)?.status).toBe(304);
  // This time the service has a different card to give, but it differs in the bank details alone,
  // and the profile must still not be rewritten.
  sandbox.network.cards.set(AURELIA, { 'bank.details': null });
  await bridge.companyCardRefresh(mcId);
  expect(rev()).toBe(before);
});

// The VAT number is known here before any card was read, and the card at the service holds just a
// phone number. Merging must go both ways: the number goes up as a registration with its country,
// and the phone comes down. The refresh and the sync log are separate ways for a first card to
// arrive, so each is tried.
test.each(['a read', 'the sync log'])('what this Mac knew survives a first card from %s', async (path) => {
  const core = await startSignedIn();
  const { bridge, mcId, sandbox, clock } = core;
  await bridge.updateManagedClient(mcId, { vat_number: 'MT26413737', vat_country: 'MT' });
  sandbox.network.cards.set(AURELIA, { [PHONE]: '+356 2100' });
  await (path === 'a read' ? bridge.companyCardRefresh(mcId) : clock.run(bridge.syncLogNow(null)));
  await backgroundIdle();
  expect(get(mcId)?.vat_number).toBe('MT26413737');
  expect(served(core).lists['tax.registrations']).toMatchObject([{ vat_number: 'MT26413737', country: 'MT' }]);
  expect((await bridge.companyCardGet(mcId)).card.contact.phone).toBe('+356 2100');
});

test('the tax packs’ home country outlives a card that names none', async () => {
  const { bridge, mcId } = await startSignedIn();
  await bridge.companyCardRefresh(mcId);
  await bridge.taxesSetHomeCountry(mcId, 'MT');
  // Any edit brings a card back, here one without a tax country. Copying that gap into the bank
  // record would wipe the MT that was set a line earlier.
  await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]);
  expect(get(mcId)?.vat_country).toBe('MT');
});

test('a new name reaches the bank records, whether it is given here or elsewhere', async () => {
  const { bridge, mcId, sandbox, clock } = await startWithCard();
  await bridge.companyCardEdit(mcId, [set('identity.display_name', 'Aurelia')]);
  // The display name goes to the label alone; the legal name is a field of its own and stays.
  expect(get(mcId)).toMatchObject({ label: 'Aurelia', legal_name: 'Aurelia Yachting Ltd' });
  sandbox.network.cards.set(AURELIA, { 'identity.display_name': 'M/Y Aurelia' });
  await clock.run(bridge.syncLogNow(null));
  await backgroundIdle();
  expect(get(mcId)?.label).toBe('M/Y Aurelia');
  expect((await bridge.companyCardGet(mcId)).full).toBe(true);

  // The name is changed at the service without a sync, so the edit starts from an outdated "M/Y
  // Aurelia" and collides. The bank record must then take the name that stands, not the one that
  // was typed.
  sandbox.network.cards.set(AURELIA, { 'identity.display_name': 'Theirs' });
  const { conflicts } = await bridge.companyCardEdit(mcId, [set('identity.display_name', 'Mine')]);
  expect([conflicts.length, get(mcId)?.label]).toEqual([1, 'Theirs']);
});

// Two fields wait in one edit and a colleague changes one of them. The collision is settled field
// by field: the website goes through, while the phone keeps the colleague's value and leaves a
// conflict that holds both.
test('an edit made offline waits, meets another’s, and wins with “Keep mine”', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  installCompanyCard();
  sandbox.setOffline(true);
  const waiting = await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111'), set('contact.website', 'a.example')]);
  expect(waiting).toMatchObject({ pending: 1, pendingPaths: [PHONE, 'contact.website'] });
  sandbox.network.cards.set(AURELIA, { [PHONE]: '+356 2222' });
  sandbox.setOffline(false);
  // The edit was queued offline, and nothing in the test sends it by hand. The timers that
  // `installCompanyCard` set up do so within the minute.
  await clock.advance(MINUTE_MS);
  await backgroundIdle();
  expect(await bridge.companyCardGet(mcId)).toMatchObject({
    pending: 0,
    card: { contact: { phone: '+356 2222', website: 'a.example' } },
    conflicts: [{ label: 'Phone', mine: '+356 1111', theirs: '+356 2222' }],
  });

  // Choosing "mine" both closes the conflict and writes the value to the service.
  expect((await bridge.companyCardResolve(mcId, PHONE, 'mine')).conflicts).toEqual([]);
  expect(served(core).fields[PHONE]).toBe('+356 1111');
});

test('what a colleague changes while an editor is open stands until “Keep mine”, also in the company’s facts', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  const opened = (await bridge.companyCardGet(mcId)).card.contact;
  sandbox.network.cards.set(AURELIA, { [PHONE]: '+356 2222', 'contact.website': 'theirs.example' });
  await clock.run(bridge.syncLogNow(null));
  await backgroundIdle();

  // These are the values the editor showed when it was opened. The Mac has since synced the new
  // phone, so a comparison with its present copy would find no collision; the one with `seen`
  // does. The billing e-mail is still as it was seen and is saved.
  const seen = { [PHONE]: opened.phone, 'contact.billing_email': opened.billing_email };
  await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111'), set('contact.billing_email', 'a@b.example')], seen);
  // The older way of setting a single fact obeys the same rule: its last argument is the value the
  // person saw, and as the website has changed since, theirs stays.
  const profile = await clock.run(bridge.companyProfileSetField(mcId, 'website', 'mine.example', opened.website));
  expect(profile).toMatchObject({ phone: '+356 2222', website: 'theirs.example', billingEmail: 'a@b.example' });
  // Two changes gave way by now, but one event was raised.
  expect(core.events('changeGaveWay')).toEqual([['card']]);
  const { conflicts } = await bridge.companyCardGet(mcId);
  expect(conflicts).toMatchObject([{ mine: '+356 1111' }, { mine: 'mine.example', theirs: 'theirs.example' }]);
  await bridge.companyCardResolve(mcId, PHONE, 'mine');
  expect(served(core).fields).toMatchObject({ [PHONE]: '+356 1111', 'contact.website': 'theirs.example' });

  // This change starts from the value that now stands, so it is accepted. It also clears the
  // website conflict left from before, and no further event is raised.
  await clock.run(bridge.companyProfileSetField(mcId, 'website', 'new.example', 'theirs.example'));
  expect(served(core).fields['contact.website']).toBe('new.example');
  expect((await bridge.companyCardGet(mcId)).conflicts).toEqual([]);
  expect(core.events('changeGaveWay')).toHaveLength(1);
});

test('an edit made offline waits for whoever made it, and colleagues see the card without it', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  installCompanyCard();
  const held = served(core).fields[PHONE];
  // Gives a pair of figures for this company: what waits to be sent for the person signed in, and
  // what somebody else left here unsent. The same edit moves from the first to the second when
  // another person signs in.
  const unshared = async () => {
    const { accounts } = await clock.run(bridge.syncOverview());
    const network = accounts.find(({ managedClientId }) => managedClientId === mcId)?.network;
    return [network?.waiting, network?.left];
  };
  sandbox.setOffline(true);
  await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]);
  // Whoever removes this computer's data is warned by these figures.
  expect(await unshared()).toEqual([1, 0]);
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  // Fifteen minutes are ample for the timers to send whatever they may. The captain and the owner
  // must neither send the manager's edit nor see it, in the card or in the profile.
  for (const as of ['captain', 'owner'] as const) {
    await signIn(core, sandbox, as);
    await clock.advance(15 * MINUTE_MS);
    await backgroundIdle();
    expect([served(core).fields[PHONE], await unshared()]).toEqual([held, [0, 1]]);
    expect((await bridge.companyProfileGet(mcId)).profile.phone).toBe(held);
  }
  // Back with its author, the edit is sent within a minute and both figures return to 0.
  await signIn(core, sandbox, 'manager');
  await clock.advance(MINUTE_MS);
  await backgroundIdle();
  expect([served(core).fields[PHONE], await unshared()]).toEqual(['+356 1111', [0, 0]]);
});

test('a refusal that comes after the sign-out waits for the author with the rest of the edit', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  installCompanyCard();
  sandbox.setOffline(true);
  await bridge.companyCardEdit(mcId, [set(PHONE, 'no number'), set('contact.website', 'a.example')]);
  sandbox.setOffline(false);
  const refusing = Response.json({ ok: false, errors: { [PHONE]: 'not a number' } }, { status: 422 });
  // Holds the answer to the PATCH back until after the sign-out, so that the refusal arrives when
  // its author is gone.
  const late = Promise.withResolvers<void>();
  // A response body can be read once, so each use gets a clone.
  sandbox.intercept(PATCH, ({ wait }) => wait(late.promise).then(() => refusing.clone()));
  await clock.run(bridge.sessionSignOut());
  late.resolve();
  await backgroundIdle();
  await signIn(core, sandbox, 'owner');
  await clock.advance(15 * MINUTE_MS);
  await backgroundIdle();
  // With the owner signed in, the website of the same edit must not go out either, and the owner
  // is not shown a refusal of something they never typed.
  expect(served(core).fields['contact.website']).not.toBe('a.example');
  expect((await bridge.companyCardGet(mcId)).refusal).toBeNull();

  sandbox.intercept(PATCH, async () => refusing.clone());
  await signIn(core, sandbox, 'manager');
  await clock.advance(15 * MINUTE_MS);
  await backgroundIdle();
  // The manager now learns of the refusal. It names the phone alone, so the website that was sent
  // with it still has to reach the service.
  expect((await bridge.companyCardGet(mcId)).refusal).toMatchObject({ paths: [PHONE] });
  expect(served(core).fields['contact.website']).toBe('a.example');
});

test('what somebody typed before the first card came here is not sent in the next one’s name', async () => {
  const core = await startSignedIn();
  const { bridge, mcId, sandbox, clock } = core;
  sandbox.setOffline(true);
  // No card has been read yet, so there is nothing to compare this edit with, and it must still be
  // remembered as the manager's.
  await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]);
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  // The owner comes first and gets the first card. Had the typed phone been merged into it, it
  // would go out in the owner's name; it must wait for the manager.
  for (const [as, phone] of [
    ['owner', undefined],
    ['manager', '+356 1111'],
  ] as const) {
    await signIn(core, sandbox, as);
    await bridge.companyCardRefresh(mcId);
    await bridge.syncLogNow(null);
    await backgroundIdle();
    // A field that is null at the service counts as missing here too.
    expect(served(core).fields[PHONE] ?? undefined).toBe(phone);
  }
});

test('what was typed before the first card came here fills its empty fields, and writes over no colleague’s', async () => {
  const core = await startSignedIn();
  const { bridge, mcId, sandbox } = core;
  const details = (iban: string): CardOp => ({ kind: 'set', path: 'bank.details', value: { iban, notes: 'EUR only' } });
  // These facts are older than the card. The legal name equals the service's, so a later edit of
  // it starts from common ground and may win.
  await bridge.updateManagedClient(mcId, { legal_name: 'As it was', vat_number: 'MT26413737' });
  sandbox.network.cards.set(AURELIA, {
    [PHONE]: '+356 2222',
    'bank.details': { iban: 'MT84 THEIRS' },
    'identity.legal_name': 'As it was',
  });
  // Offline, both edits are made without knowing what the service holds. They are compared with it
  // when the first card comes.
  sandbox.setOffline(true);
  await bridge.companyCardEdit(mcId, [
    set(PHONE, '+356 1111'),
    set('contact.website', 'a.example'),
    details('MT84 MINE'),
  ]);
  await bridge.companyCardEdit(mcId, [set('identity.legal_name', 'As it is'), set('tax.vat_number', 'MT28411708')]);
  sandbox.setOffline(false);
  await bridge.companyCardRefresh(mcId);
  await backgroundIdle();
  // Bank details are merged part by part: the IBAN that was there stays, and the note, which was
  // missing, is added. The typed VAT number replaces the older local one, so one registration
  // results and not two.
  expect(served(core)).toMatchObject({
    fields: {
      [PHONE]: '+356 2222',
      'contact.website': 'a.example',
      'bank.details': { iban: 'MT84 THEIRS', notes: 'EUR only' },
      'identity.legal_name': 'As it is',
    },
    lists: { 'tax.registrations': [{ vat_number: 'MT28411708' }] },
  });
  // Only what lost is a conflict: the phone and the IBAN. The filled gaps and the legal name raise
  // none.
  const { conflicts } = await bridge.companyCardGet(mcId);
  expect(conflicts).toMatchObject([{ mine: '+356 1111' }, { mine: { iban: 'MT84 MINE' } }]);
});

test('of two people who rename a company on one Mac, each sees their own name', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  // The service fails throughout, so both names remain unsent and the label must follow whoever is
  // signed in. The captain typed none and sees the name that the service holds.
  sandbox.failNext(PATCH, { status: 503, times: 99 });
  const labelFor = async (as: DemoPersonName, name?: string) => {
    await signIn(core, sandbox, as);
    if (name) await clock.run(bridge.companyCardEdit(mcId, [set('identity.display_name', name)]));
    return get(mcId)?.label;
  };
  const held = get(mcId)?.label;
  expect([await labelFor('manager', 'Mine'), await labelFor('owner', 'Theirs')]).toEqual(['Mine', 'Theirs']);
  expect([await labelFor('manager'), await labelFor('captain')]).toEqual(['Mine', held]);
});

test('an edit that the service could not take is sent before its author signs out', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  // A 503 says nothing against the edit, so it is kept as pending and not taken back. The sign-out
  // then has to try once more, because afterwards the edit could go out only when its author
  // returns.
  sandbox.failNext(PATCH, { status: 503 });
  expect(await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')])).toMatchObject({ pending: 1 });
  await clock.run(bridge.sessionSignOut());
  expect(served(core).fields[PHONE]).toBe('+356 1111');
});

test('an answer that a newer one has overtaken undoes nothing', async () => {
  const { bridge, mcId, sandbox } = await startWithCard();
  // Lets the service answer `ask` but holds that answer back while `meanwhile` runs from start to
  // end. When it is released it is the older of two answers, and the result shows what the view
  // made of it.
  const overtaken = async (match: string, ask: () => Promise<CardView>, meanwhile: () => Promise<unknown>) => {
    const [answered, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    sandbox.intercept(match, async ({ proceed, wait }) => {
      const answer = await proceed();
      answered.resolve();
      await wait(released.promise);
      return answer;
    });
    const asking = ask();
    await answered.promise;
    await meanwhile();
    released.resolve();
    return (await asking).card.contact;
  };
  const read = () => bridge.companyCardRefresh(mcId);
  const change = () => bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]);
  sandbox.network.cards.set(AURELIA, { 'contact.website': 'a.example' });
  // The held read knows the new website but not the phone that was changed after it. Taken as it
  // is, it would undo the edit.
  expect(await overtaken(GET, read, change)).toMatchObject({ phone: '+356 1111', website: 'a.example' });

  // The phone moves on and is read here, so that setting +356 1111 is a real change again and
  // meets no conflict.
  sandbox.network.cards.set(AURELIA, { [PHONE]: '+356 2222' });
  await read();
  const theirs = () => {
    sandbox.network.cards.set(AURELIA, { 'contact.website': 'b.example' });
    return read();
  };
  // Now the answer to the change is the older one. It was given before the website became
  // b.example and must not bring a.example back.
  expect(await overtaken(PATCH, change, theirs)).toMatchObject({ phone: '+356 1111', website: 'b.example' });
});

test('a conflict stays when mine cannot be put back', async () => {
  const { bridge, mcIdOf, sandbox } = await startWithCard();
  const [boreas, { uid }] = [mcIdOf('boreas'), DEMO_COMPANIES.boreas];
  await bridge.companyCardRefresh(boreas);
  // The register confirms the number after this Mac has read the card. The edit below therefore
  // passes the check here, since the field still looks open, and turns into a conflict at the
  // service.
  sandbox.network.cards.verify(uid, { 'identity.registration_number': 'C 2' });
  await bridge.companyCardEdit(boreas, [set('identity.registration_number', 'C 1')]);
  await expect(bridge.companyCardResolve(boreas, 'identity.registration_number', 'mine')).rejects.toThrow(
    'Registration no. comes from the company register',
  );
  // Putting mine back failed, so the conflict must remain; dropping it would lose the typed value.
  expect((await bridge.companyCardGet(boreas)).conflicts).toHaveLength(1);
});

test('a refused change is taken back everywhere, and said until it is dismissed', async () => {
  const { bridge, mcId } = await startWithCard();
  const view = await bridge.companyCardEdit(mcId, [set('contact.billing_email', 'nobody')]);
  // The check here lets "nobody" through and the service refuses it. The refusal is put into words
  // with the label of the field and its reason.
  expect(view.refusal).toMatchObject({ code: 2793, words: 'Not saved — Billing email: Not a valid e-mail address.' });
  expect((await bridge.companyProfileGet(mcId)).profile.billingEmail).toBe('accounts@aurelia.example');
  await bridge.companyCardDismiss(mcId);
  expect(await bridge.companyCardGet(mcId)).toMatchObject({ refusal: null, pending: 0 });
});

test('a refusal takes back what it names, and a lost answer doubles nothing', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  installCompanyCard();
  const address: CardOp = { kind: 'item', list: 'addresses.list', ref: null, fields: { address: 'Quay 1' } };
  // The service carries out the change but its answer is lost, so the app cannot know and must
  // send it again. Without a way to recognise the repetition, the address would be added twice.
  sandbox.dropNext(PATCH);
  await clock.run(bridge.companyCardEdit(mcId, [address]));
  sandbox.setOffline(true);
  await bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]);
  await bridge.companyCardEdit(mcId, [set('contact.billing_email', 'nobody')]);
  sandbox.setOffline(false);
  await clock.advance(MINUTE_MS);
  await backgroundIdle();
  // Three edits go out after the reconnection, and one has a bad e-mail. That field alone falls
  // back to its old value; the phone is saved and nothing stays pending.
  expect(await bridge.companyCardGet(mcId)).toMatchObject({
    pending: 0,
    card: { contact: { phone: '+356 1111', billing_email: 'accounts@aurelia.example' } },
    refusal: { paths: ['contact.billing_email'] },
  });
  expect(served(core).lists['addresses.list'].filter((each) => each.address === 'Quay 1')).toHaveLength(1);
});

test('a change whose answer was lost is no one else’s when it is corrected', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  installCompanyCard();
  sandbox.dropNext(PATCH);
  // The service already holds +356 1111 while the app still counts it as unsent. The correction
  // then finds a value there that it did not start from, and must know it as its own and not as a
  // colleague's.
  await clock.run(bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')]));
  const { conflicts } = await clock.run(bridge.companyCardEdit(mcId, [set(PHONE, '+356 2222')]));
  expect([conflicts, served(core).fields[PHONE]]).toEqual([[], '+356 2222']);

  sandbox.dropNext(PATCH);
  const address: CardOp = { kind: 'item', list: 'addresses.list', ref: null, fields: { address: 'Quay 1' } };
  // With the answer lost, the service's name for the new address is not known here, so this is the
  // ref the app gave it. The location must land on that same address and not on a second one.
  const added = (await clock.run(bridge.companyCardEdit(mcId, [address]))).card.addresses.list.at(-1);
  const place: CardOp = { ...address, ref: added?.ref ?? null, fields: { location: 'Valletta' } };
  const { card } = await clock.run(bridge.companyCardEdit(mcId, [place]));
  expect(card.addresses.list.filter((each) => each.address === 'Quay 1')).toMatchObject([{ location: 'Valletta' }]);
});

test('a new address can be changed while it is still being sent', async () => {
  const { bridge, mcId, sandbox } = await startWithCard();
  const change = (ref: string | null, fields: JsonRecord) =>
    bridge.companyCardEdit(mcId, [{ kind: 'item', list: 'addresses.list', ref, fields }]);
  const held = sandbox.hold(PATCH);
  const adding = change(null, { address: 'Quay 1' });
  await held.arrived;
  // The PATCH has arrived but is unanswered, so the new address carries a temporary ref. The
  // change that uses it is queued behind the first and must be pointed to the real item once that
  // has a name.
  const unsent = (await bridge.companyCardGet(mcId)).card.addresses.list.at(-1);
  const changing = change(unsent?.ref ?? null, { is_default: true });
  held.release();
  await adding;
  const { conflicts, card } = await changing;
  expect([conflicts, card.addresses.list.find((each) => each.is_default)?.address]).toEqual([[], 'Quay 1']);

  // The form was opened before the service had named the item.
  const placed = (await change(unsent?.ref ?? null, { location: 'Berth 1' })).card.addresses.list;
  // Past the two addresses that were there before comes exactly one more: the temporary ref still
  // finds its item after the service has named it.
  expect(placed.slice(2)).toMatchObject([{ address: 'Quay 1', location: 'Berth 1' }]);
});

test('a first VAT number can get its country while it is still being sent', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn();
  await bridge.companyCardRefresh(mcId);
  await backgroundIdle();
  const held = sandbox.hold(PATCH);
  // Setting the number by its path creates a registration, as the card has none. That entry can be
  // addressed at once through its temporary ref, and the country must join it and not start a
  // second one.
  const adding = bridge.companyCardEdit(mcId, [set('tax.vat_number', 'MT11112222')]);
  await held.arrived;
  const [made] = (await bridge.companyCardGet(mcId)).card.tax.registrations;
  const country: CardOp = {
    kind: 'item',
    list: 'tax.registrations',
    ref: made?.ref ?? null,
    fields: { country: 'MT' },
  };
  const naming = bridge.companyCardEdit(mcId, [country]);
  held.release();
  await adding;
  expect((await naming).card.tax.registrations).toMatchObject([{ vat_number: 'MT11112222', country: 'MT' }]);
});

test('what the card cannot take is refused before anything is queued', async () => {
  const { bridge, mcId, mcIdOf, sandbox } = await startWithCard('owner');
  const personal = mcIdOf('personal');
  expect((await bridge.companyCardRefresh(personal)).access).toMatchObject([{ name: 'Helena Voss', isOwner: true }]);
  const certificate = (await bridge.companyCardGet(mcId)).card.documents?.[0]?.ref ?? '';
  // The same field can be open on one kind of account and closed on another: a nationality is
  // refused outright for the company, but for the personal account just for its form, as "HRV" has
  // three letters.
  const cases: [number, CardOp[], string][] = [
    [mcId, [set('identity.legal_name', 'Other')], 'Legal name comes from the company register'],
    [mcId, [set('identity.display_name', ' ')], 'The company needs a display name.'],
    [mcId, [set('identity.nationality', 'HR')], 'Nationality can’t be changed from this app'],
    [
      mcId,
      [{ kind: 'item', list: 'documents', ref: certificate, fields: {}, delete: true }],
      'A verified document stays',
    ],
    [mcId, Array(51).fill(set(PHONE, '1')), 'Not a change of the company card.'],
    [personal, [set('identity.date_of_birth', '17.5.84')], 'A date of birth, e.g. 1984-05-17.'],
    [personal, [set('identity.nationality', 'HRV')], 'Nationality: two letters, e.g. HR.'],
  ];
  for (const [id, ops, words] of cases) await expect(bridge.companyCardEdit(id, ops)).rejects.toThrow(words);
  // Refusing here matters because a queued edit would be shown as made and taken back later.
  expect(sandbox.requests(PATCH)).toEqual([]);
});

test('the crew see no bank details, papers or checks on a Mac that a manager uses', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  expect((await bridge.companyCardGet(mcId)).card.bank?.details).toHaveProperty('iban');
  // Adds a paper that lies on this Mac itself, so that the test covers local documents besides
  // those of the card.
  insertRow('company_documents', { external_ref: 'ownership', managed_client_id: mcId });
  expect((await bridge.companyProfileGet(mcId)).documents).toHaveLength(3);
  expect(await clock.run(bridge.companyRegisterDiff(mcId))).toMatchObject({ known: true });
  await clock.run(bridge.sessionSignOut());
  await signIn(core, sandbox, 'crew');
  const view = await bridge.companyCardGet(mcId);
  // The crew get a reduced view even though the full card was mirrored for the manager on the same
  // Mac. The VAT number stays visible, as invoices need it.
  expect(view).toMatchObject({
    full: false,
    card: { bank: null, documents: [], tax: { vat_number: BUYERS.aurelia.vatId } },
  });
  expect((await bridge.companyProfileGet(mcId)).documents).toEqual([]);
  // The check that the manager ran is stored here, and asking for the local result must not hand
  // it out.
  expect(await bridge.companyRegisterDiff(mcId, { local: true })).toMatchObject({ known: false });
});

test('of an account in which the person has no part, they see the name alone', async () => {
  const core = await startWithCard('owner');
  const { bridge, mcIdOf, sandbox, clock } = core;
  const personal = mcIdOf('personal');
  expect((await bridge.companyCardRefresh(personal)).card.addresses.registered).toContain('Sliema');
  await clock.run(bridge.sessionSignOut());
  await signIn(core, sandbox, 'crew');
  const shown = [
    await bridge.companyCardGet(personal),
    await bridge.companyProfileGet(personal),
    await bridge.companyRegisterDiff(personal, { local: true }),
  ];
  // The three answers are searched as text, so an address or e-mail would be found wherever in
  // them it sat. The mirror still holds both from the owner's visit.
  expect(JSON.stringify(shown)).toContain('Helena Voss');
  expect(JSON.stringify(shown)).not.toMatch(/Sliema|helena@/);
});

test('the card that was read still shows once the sign-in has expired', async () => {
  const { bridge, mcId } = await startWithCard();
  const { card } = await bridge.companyCardGet(mcId);
  // An expired session differs from a sign-out: the person is still known, so the mirrored card
  // shows in full, but the rights to change it are gone until they sign in again.
  updateSession({ state: 'expired' });
  expect(await bridge.companyCardGet(mcId)).toMatchObject({ mode: 'live', card, can: { edit: false, docs: false } });
  await expect(bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')])).rejects.toThrow('Sign in again');
});

test('the accountant only reads', async () => {
  const { bridge, mcId } = await startWithCard('accountant');
  expect(await bridge.companyCardGet(mcId)).toMatchObject({ mode: 'live', can: { edit: false } });
  await expect(bridge.companyCardEdit(mcId, [set(PHONE, '+356 1111')])).rejects.toThrow();
  // Accepting "theirs" is refused too, although it would leave the value at the service as it is:
  // settling a conflict counts as editing.
  await expect(bridge.companyCardResolve(mcId, PHONE, 'theirs')).rejects.toThrow();
});

test('another primary registration changes the invoices’ number and the VAT profile', async () => {
  const { bridge, mcId } = await startWithCard();
  const maltese = { country: 'MT', vatNumber: BUYERS.aurelia.vatId, kind: 'established', primary: true } as const;
  await bridge.vatProfileSave(mcId, { establishment: 'MT', registrations: [{ ...maltese, viesValid: true }] });
  await bridge.companyCardEdit(mcId, [set('tax.vat_number', 'MT11112222')]);
  // The check with VIES was made for the old number, so the new one starts as unchecked.
  expect(getVatProfile(mcId).registrations).toMatchObject([{ vatNumber: 'MT11112222', viesValid: null }]);
  const ref = (await bridge.companyCardGet(mcId)).card.tax.registrations[1]?.ref ?? null;
  // One edit makes the French registration the primary one and sets the bank details, and both
  // must arrive. The VAT profile then gives it as not established, since the company's
  // establishment is MT.
  const { card } = await bridge.companyCardEdit(mcId, [
    { kind: 'item', list: 'tax.registrations', ref, fields: { valid_from: '2026-05-15', is_primary: true } },
    { kind: 'set', path: 'bank.details', value: { iban: 'FR76' } },
  ]);
  expect(card).toMatchObject({ tax: { invoice_vat: AURELIA_FRENCH_VAT }, bank: { details: { iban: 'FR76' } } });
  expect(getVatProfile(mcId).registrations).toMatchObject([
    { country: 'MT', primary: false },
    { vatNumber: AURELIA_FRENCH_VAT, kind: 'non_established', validFrom: '2026-05-15', primary: true },
  ]);
});

test.each([
  ['from its day', '2026-07-01'],
  ['from today, if nobody says from when,', null],
])('with another VAT number %s the invoices and returns of the time before keep the old one', async (_when, day) => {
  const { bridge, mcId } = await startWithCard();
  const { vatId } = BUYERS.aurelia;
  const maltese = { country: 'MT', vatNumber: vatId, kind: 'established', filing: 'quarterly', primary: true } as const;
  await bridge.vatProfileSave(mcId, { establishment: 'MT', registrations: [maltese] });
  const fields = { country: 'MT', vat_number: 'MT28411708', valid_from: day, is_primary: true };
  await bridge.companyCardEdit(mcId, [{ kind: 'item', list: 'tax.registrations', ref: null, fields }]);
  // The new number takes over the quarterly filing from the old one of the same country and counts
  // from the given day, or from today when that is null. The old number stays in the list for
  // earlier invoices.
  expect(getVatProfile(mcId).registrations).toMatchObject([
    { vatNumber: 'MT28411708', validFrom: day ?? localDay(), filing: 'quarterly', primary: true },
    { vatNumber: vatId, primary: false },
  ]);

  // It was a sister company's.
  const { card } = await bridge.companyCardGet(mcId);
  const refOf = (number: string) => card.tax.registrations.find((each) => each.vat_number === number)?.ref ?? null;
  const change = { kind: 'item', list: 'tax.registrations' } as const;
  await bridge.companyCardEdit(mcId, [{ ...change, ref: refOf(vatId), fields: { is_primary: true } }]);
  // The primary registration comes first, so making the old number primary again turns the order
  // round.
  expect(getVatProfile(mcId).registrations.map(({ vatNumber }) => vatNumber)).toEqual([vatId, 'MT28411708']);
  await bridge.companyCardEdit(mcId, [{ ...change, ref: refOf('MT28411708'), fields: {}, delete: true }]);
  expect(getVatProfile(mcId).registrations).toMatchObject([{ vatNumber: vatId, primary: true }]);
  // Once its registration is deleted, the number must no longer mark an invoice as addressed to
  // this company.
  expect(isCompany({ name: 'Sister Ltd', vatId: 'MT28411708' }, companyOf(mcId))).toBe(false);

  await bridge.vatProfileSave(mcId, { establishment: 'MT', registrations: [{ ...maltese, vatNumber: 'MT28411708' }] });
  // The VAT profile now names another number alone, but the card still lists the old one, and an
  // invoice that bears it is still recognised by its VAT number.
  expect(isCompany({ name: BUYERS.aurelia.name, vatId }, companyOf(mcId))).toBe('vat');
});

/** With a confirmed VAT profile, and one invoice from before. */
async function startWithInvoice(country: 'MT' | 'MC', vatId: string) {
  const core = await startWithCard();
  const { bridge, mcId } = core;
  // The invoice is what makes the old number worth keeping: a number that no invoice bears can be
  // replaced without a trace.
  addReadInvoice(mcId, { buyer: { name: BUYERS.aurelia.name, vatId } });
  const registration = { country, vatNumber: vatId, kind: 'established', primary: true } as const;
  await bridge.vatProfileSave(mcId, { establishment: country, registrations: [registration] });
  return {
    ...core,
    type: (path: string, value: string) => bridge.companyCardEdit(mcId, [set(path, value)]),
    registrations: () => getVatProfile(mcId).registrations.map((each) => [each.vatNumber, each.validFrom]),
  };
}

test.each([
  ['MT', BUYERS.aurelia.vatId, 'MT28411780', 'MT28411708'],
  ['MC', 'FR47000012345', 'FR36000012364', 'FR36000012346'],
] as const)(
  'a new VAT number (%s) that is typed over the old one leaves that to the time whose invoices bear it',
  async (country, old, misspelt, number) => {
    const { type, registrations } = await startWithInvoice(country, old);
    await type('tax.tax_country', country);
    // Typed without its country letters, the number is still the same one, so no new registration
    // with today's date may appear.
    await type('tax.vat_number', old.slice(2));
    expect(registrations()).toEqual([[old, null]]);
    // The misspelt number comes first and is then corrected. No invoice bears it, so the
    // correction takes its place, and the list keeps two entries instead of growing to three.
    for (const typed of [misspelt, number]) {
      await type('tax.vat_number', typed);
      expect(registrations()).toEqual([
        [typed, localDay()],
        [old, null],
      ]);
    }
    // Going back to the old number leaves it alone again, without a start date, because the number
    // in between has no invoice either.
    await type('tax.vat_number', old);
    expect(registrations()).toEqual([[old, null]]);
  },
);

test('a VAT group’s number stays with its invoices when the company has its own again', async () => {
  const { bridge, mcId, type, registrations } = await startWithInvoice('MT', BUYERS.aurelia.vatId);
  await type('tax.vat_number', 'MT28411708');
  // Here the number in between does have an invoice, unlike in the test above. It therefore stays
  // in the list with its start date when the old number returns.
  addReadInvoice(mcId, { buyer: { name: BUYERS.aurelia.name, vatId: 'MT28411708' }, invoiceNumber: '2' });
  await bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30');
  await type('tax.vat_number', BUYERS.aurelia.vatId);
  expect(registrations()).toEqual([
    [BUYERS.aurelia.vatId, null],
    ['MT28411708', localDay()],
  ]);
});

test('a VAT number that a colleague typed counts from that day on every Mac, whenever it is opened', async () => {
  const { bridge, sandbox, clock, registrations } = await startWithInvoice('MT', BUYERS.aurelia.vatId);
  const day = localDay();
  // The number is changed at the service in place, without a start date. This Mac hears of it
  // three days later and must date it by the day of the change, not by its own first sight of it.
  sandbox.network.cards.change(AURELIA, ({ lists }) => {
    Object.assign(lists['tax.registrations'][0] ?? {}, { vat_number: 'MT28411708' });
  });
  await clock.advance(3 * DAY_MS);
  await clock.run(bridge.syncLogNow(null));
  expect(registrations()[0]).toEqual(['MT28411708', day]);
});

test('a run says that the VAT profile lacks a registration which the card has', async () => {
  const { bridge, mcId } = await startWithInvoice('MT', BUYERS.aurelia.vatId);
  // Saves a VAT profile with the given countries, prepares a run for the second quarter and tells
  // whether its gaps mention Croatia.
  const isTold = async (...states: string[]) => {
    const registrations = states.map((country) => ({ country }));
    await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations });
    const run = await bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30');
    return run.ok && run.preview.summary.gaps.some((gap) => /^VAT of Croatia is reclaimed, though/.test(gap));
  };
  const before = await isTold('MT');
  const fields = { country: 'HR', vat_number: 'HR94577403194', valid_from: '2026-04-01' };
  await bridge.companyCardEdit(mcId, [{ kind: 'item', list: 'tax.registrations', ref: null, fields }]);
  // There is no gap before the card has the Croatian number, one while the profile has Malta
  // alone, and none once the profile lists both.
  expect([before, await isTold('MT'), await isTold('MT', 'HR')]).toEqual([false, true, false]);
});

test('without cards at the service, what fits goes into the profile and the rest is refused aloud', async () => {
  const core = await startWithCard();
  const { bridge, mcId, sandbox, clock } = core;
  // The service now answers as one that has no cards, and the view falls back to `legacy`, where
  // the company profile takes what it has a field for.
  sandbox.network.cards.isOn = false;
  const address: CardOp = { kind: 'item', list: 'addresses.list', ref: null, fields: { address: 'Quay 1' } };
  const view = await bridge.companyCardEdit(mcId, [address, set(PHONE, '+356 1111')]);
  expect(view).toMatchObject({ mode: 'legacy', card: { contact: { phone: '+356 1111' } } });
  // The phone of the same edit was saved, so the edit does not fail as a whole. What found no
  // place is named in the refusal and not dropped in silence.
  expect(view.refusal?.words).toContain('Business addresses, more tax registrations');
  // Nothing in this edit fits the profile, so it is rejected outright.
  await expect(bridge.companyCardEdit(mcId, [set('tax.tax_number', '1')])).rejects.toThrow('Bank details and tax');

  await bridge.companyCardEdit(mcId, [set('tax.vat_number', 'mt 999 999')]);
  // The profile goes up a few seconds after the edit, not with it.
  await clock.advance(3 * SECOND_MS);
  await backgroundIdle();
  expect(served(core).fields[PHONE]).toBe('+356 1111');
  expect(await bridge.companyProfilePush(mcId)).toEqual({ pushed: true });
  expect(await bridge.companyProfilePull(mcId)).toMatchObject({
    data: { fiscal_registrations: [{}, {}, { external_ref: `qd-${AURELIA}-mt`, vat_number: 'mt 999 999' }] },
  });

  sandbox.network.cards.isOn = true;
  expect((await bridge.companyCardRefresh(mcId)).mode).toBe('live');
  // With cards back, the profile must no longer be pushed, or two ways of syncing would write the
  // same facts.
  expect(await bridge.companyProfilePush(mcId)).toEqual({ pushed: false, reason: 'the company card syncs by itself' });
});

test('answers are sorted by status and code, and a refusal names each field once', () => {
  // The status alone does not decide: a 503 with code 2790 means that there are no cards, while a
  // bare 503 is worth another try. In the same way a bare 404 is `legacy`, and one with a code is
  // a refusal.
  const answers = { legacy: [503, 2790], retry: [503, null], refused: [404, 2796], conflict: [409, 2791] } as const;
  for (const [outcome, [status, code]] of Object.entries(answers)) expect(classifyAnswer(status, code)).toBe(outcome);
  expect([classifyAnswer(404, null), classifyAnswer(405, 1)]).toEqual(['legacy', 'refused']);
  // Both paths carry the label "Tax country", so the sentence must name it once.
  const body = { error: { details: { locked: ['tax.tax_country', 'tax.tax_country_id'] } } };
  expect(refusalWords({ status: 409, code: 2792, body })).toMatch(/^Tax country comes from/);
});
