/** What the company sheets offer, send and say. */
import { BANKS } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { bankLineName } from '#shared/company-groups';
import type { AppFlavor } from '#shared/edition';
import type { ManagedClient } from '#shared/managed-client';

/** Another portal than the maker's is the workspace's alone, unless the connection already has it. */
export function offeredBankKinds(preset: string, app: AppFlavor): { value: string; label: string }[] {
  const offered = BANKS.filter(
    ({ kind, family }) => family !== 'portal' || kind === 'tolvik' || kind === preset || app === 'thistlecomb',
  ).map(({ kind, label }) => ({ value: kind, label }));
  // A kind of a later version must not turn into the first of the list when only the name is edited.
  const isKnown = offered.some(({ value }) => value === preset);
  return isKnown ? offered : [...offered, { value: preset, label: bankLineName(preset) }];
}

/** The made-up address of a company that was added without signing in. */
export function localCompanyEmail(name: string): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return `${slug || `tenant-${now()}`}@local.quendrill`;
}

export function removalWords(label: string, banks?: readonly Pick<ManagedClient, 'bank_kind'>[]): string {
  if (!banks) {
    return `This deletes “${label}”’s local data on this device — downloaded transaction history, parsed invoices and links. The bank account itself is not affected.`;
  }
  const names = banks.map((bank) => bankLineName(bank.bank_kind)).join(', ');
  return `This deletes “${label}”’s local data on this device for every bank of it (${names}) — downloaded transaction history, parsed invoices and links. The bank accounts themselves are not affected.`;
}
