/** A token gives access to one or more profiles, each a company or a person. */

import { onlyOne } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { type JsonRecord, record, recordOrNull, text } from '#shared/values';
import { listed } from '../errors';
import type { BankProfile } from '../records';
import type { WiseApi } from './api';
import { profileId } from './secrets';

export function holderName(profile: JsonRecord): string | null {
  // An empty business name falls through to the full name, and null is left only when both are
  // empty. Callers add their own fallback to that null.
  return text(profile.businessName) || text(profile.fullName) || null;
}

export async function readProfiles(api: WiseApi, mcId: number): Promise<JsonRecord[]> {
  return listed(await api.get(mcId, '/v2/profiles'), 'Wise');
}

/** The stored choice, else the only profile there is. */
export function chooseProfile(profiles: JsonRecord[], storedId: number | null): JsonRecord | undefined {
  // Both ids are compared as text, so a number and its digits in a string can match. A stored id
  // that no listed profile has falls back too, not only a null one.
  return profiles.find(({ id }) => text(id) === text(storedId)) ?? onlyOne(profiles);
}

/**
 * The name is the first one present of business name, full name, first and last name, and then
 * "Profile 42" for id 42. Every type but exactly "BUSINESS" counts as personal.
 */
export function describeProfile(profile: JsonRecord, chosenId: number | null): BankProfile {
  const id = text(profile.id);
  const personName = joinPresent([text(profile.firstName), text(profile.lastName)], ' ');
  return {
    id,
    kind: profile.type === 'BUSINESS' ? 'business' : 'personal',
    name: holderName(profile) ?? (personName || `Profile ${id}`),
    registrationNumber: text(profile.registrationNumber) || null,
    current: id === text(chosenId),
  };
}

function formatAddress({ addressFirstLine, postCode, city, countryIso2Code }: JsonRecord): string {
  // Joined first, so that postcode and city stand as one item between the commas: "Main St 1,
  // 10115 Berlin, DE".
  const town = joinPresent([text(postCode), text(city)], ' ');
  return joinPresent([text(addressFirstLine), town, text(countryIso2Code).toUpperCase()], ', ');
}

/** The chosen profile as the bank's record of the holder. */
export async function getProfile(api: WiseApi, mcId: number) {
  // `profileId` throws before any request is sent when no profile has been chosen.
  const profile = record(await api.get(mcId, `/v2/profiles/${profileId(mcId)}`));
  const address = recordOrNull(profile.address);
  return {
    profileId: text(profile.id),
    companyName: holderName(profile) ?? undefined,
    registrationNumber: text(profile.registrationNumber) || undefined,
    email: text(profile.email) || text(record(profile.contactDetails).email) || undefined,
    address: address ? formatAddress(address) : undefined,
    customerId: text(profile.id),
    bank: 'Wise',
  };
}
