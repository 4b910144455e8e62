/*
 * Runs the profile operations through the bridge against a sandbox network. The first test follows
 * one company's facts from a typed edit and from the register to the card at the service; its
 * steps build on each other, because the later ones rely on the register check fetched earlier.
 * The second takes one ability from a seat and expects the operations that add or change something
 * to refuse.
 */
import { expect, test } from 'vitest';
import { seedCompanyCards } from '#sandbox/demo/company-cards';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { startSignedIn } from '#testing/sign-in';
import { typeEvidence } from '../kind-suggestion';

const BOREAS = DEMO_COMPANIES.boreas;

/**
 * Has to run before sign-in, as `prepare`, so that the register check is already at the service
 * when the app first asks for it.
 */
async function lookUpBoreas(sandbox: Sandbox): Promise<void> {
  await seedCompanyCards(sandbox);
  const { verifications } = sandbox.network;
  const entry = verifications.register.find(({ company }) => company.name === BOREAS.name);
  if (entry) verifications.lookUp(BOREAS.uid, 'Marco', entry);
}

test('a typed fact, and one chosen from the register, go to the card', async () => {
  const { bridge, clock, sandbox, mcIdOf } = await startSignedIn({ prepare: lookUpBoreas });
  const mcId = mcIdOf('boreas');
  const onService = () => sandbox.network.cards.of(BOREAS.uid).fields;
  await clock.run(bridge.companyCardRefresh(mcId));
  const profile = await clock.run(bridge.companyProfileSetField(mcId, 'billingEmail', 'office@boreas.example'));
  expect(profile.billingEmail).toBe('office@boreas.example');
  expect(onService()['contact.billing_email']).toBe('office@boreas.example');

  // A local comparison does not fetch, so no check is known yet. The next call, without `local`,
  // fetches it.
  expect(await bridge.companyRegisterDiff(mcId, { local: true })).toMatchObject({ registry: null, known: false });
  const { lines } = await bridge.companyRegisterDiff(mcId);
  expect(lines.map(({ state }) => state)).toEqual(['same', 'gap', 'gap', 'differs', 'same', 'same']);
  expect(await typeEvidence(mcId)).toContainEqual(
    expect.stringMatching(/type is: Private limited company \(Active\)$/),
  );

  const filled = await clock.run(bridge.companyProfileFromRegistry(mcId));
  // With no fields chosen, the two 'gap' lines are filled. The address, which 'differs', has to be
  // named in the next call.
  expect(filled.changed).toEqual(['registration_number', 'incorporation_date']);
  await clock.run(bridge.companyProfileFromRegistry(mcId, ['registeredAddress']));
  expect(onService()['addresses.registered']).toBe(lines[3]?.register);
});

test('who may not add documents changes nothing, and sees no dialog', async () => {
  const { bridge, host, mcId } = await startSignedIn({
    as: 'accountant',
    prepare({ network }) {
      const seat = network.directory.membership(DEMO_PEOPLE.accountant, DEMO_COMPANIES.aurelia);
      seat.abilities = seat.abilities.filter((ability) => ability !== 'docs.add');
    },
  });
  const calls = [
    () => bridge.companyProfileSetField(mcId, 'phone', '1'),
    () => bridge.companyProfileFromRegistry(mcId),
    () => bridge.companyProfileEnrich(mcId),
    () => bridge.companyDocumentAdd(mcId),
    () => bridge.companyDocumentRemove(mcId, 'ref'),
    () => bridge.accountProfileSuggest(mcId),
    () => bridge.vesselAddPhoto(mcId),
    () => bridge.vesselAddPaper(mcId),
  ];
  for (const call of calls) await expect(call()).rejects.toThrow();
  // The refusal must come before the file picker, so no dialog may have been opened by then.
  expect(host.shown.openFiles).toEqual([]);
});
