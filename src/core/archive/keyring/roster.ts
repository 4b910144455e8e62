/** The companies that go into the keyring. */

import { isInactive } from '#core/identity/access';
import { passphraseOf } from '#core/network/company-calls';
import { isPrimary } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import type { ManagedClient } from '#shared/managed-client';
import { record, records, trimmedOrNull } from '#shared/values';
import type { KeyringAccount } from './format';

/** As the bank names the holder; failing that, the legal name. */
function localHolderName({ id, legal_name }: ManagedClient): string | null {
  const funding = Object.values(record(jsonSetting(`lanternwick_funding:${id}`).get())).flatMap(records);
  const profile = record(jsonSetting(`lanternwick_profile:${id}`).get());
  const names = [...funding.map((details) => details.beneficiaryName), profile.companyName, legal_name];
  return names.map(trimmedOrNull).find(Boolean) ?? null;
}

/** `missing` counts the companies without a uid or a passphrase. */
export function rosterInputs(): { inputs: KeyringAccount[]; missing: number } {
  const companies = managed.list().filter(({ id }) => isPrimary(id) && !isInactive(id));
  const inputs = companies.flatMap((client) => {
    const uid = client.tolvik_uid?.trim();
    const passphrase = passphraseOf(client.id);
    return uid && passphrase ? { uid, passphrase, label: client.label, holderName: localHolderName(client) } : [];
  });
  return { inputs, missing: companies.length - inputs.length };
}
