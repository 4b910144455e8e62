/**
 * With older keys a company also keeps its entry in the encrypted store, for its own devices. The key derives from the
 * company's uid, so the entry is sealed only against those who do not know that.
 */
import { scryptSync } from 'node:crypto';
import { sha256, sha256Hex } from '#core/base/hash';
import { walletAccounts } from '#core/ledger/wallets';
import { decryptJsonWithKey, type Envelope, encryptJsonWithKey, normUid } from '#core/network/keys';
import { entityMcIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName } from '#shared/bank-kinds';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { LABELS } from '#shared/labels';
import type { ManagedClient } from '#shared/managed-client';
import { record, records, text } from '#shared/values';
import { publishableIban, type Receiving, type ReceivingAccount, receivingAccount } from './accounts';

const READ_KEY_BYTES = 32;
const READ_KEY_COST = { N: 2 ** 15, r: 8, p: 1, maxmem: 256 * 1024 * 1024 };

export function payDirLocator(uid: string): string {
  return sha256Hex(`${LABELS.payDirectoryLocator}|${normUid(uid)}`);
}

function readKey(uid: string): Buffer {
  const salt = sha256(`${LABELS.payDirectorySalt}|${normUid(uid)}`);
  return scryptSync(normUid(uid), salt, READ_KEY_BYTES, READ_KEY_COST);
}

/** From the funding instructions that this Mac keeps for the bank's accounts, so that the bank is not asked. */
function keptAccounts(client: ManagedClient): ReceivingAccount[] {
  const funding = record(jsonSetting(`lanternwick_funding:${client.id}`).get());
  const kept = walletAccounts(client.id).flatMap(({ number }) => records(funding[number]));
  return kept.flatMap((funding) => {
    const iban = publishableIban(funding.iban);
    const bank = funding.bankName || bankName(reportedKind(client));
    return iban ? [receivingAccount({ ...funding, iban, bankName: bank, label: client.label })] : [];
  });
}

/** The connection's accounts, and after them those of the company's other banks. */
export function sealOwnEntry(mcId: number, uid: string, { holderName, accounts }: Receiving): Envelope {
  const present = new Set(accounts.map(({ iban }) => publishableIban(iban)));
  const others = entityMcIds(mcId)
    .filter((id) => id !== mcId)
    .flatMap((id) => keptAccounts(managed.getOrThrow(id)))
    .filter(({ iban }) => !present.has(iban));
  const all = [...accounts, ...uniqueBy(others, ({ iban }) => iban)];
  return encryptJsonWithKey(readKey(uid), { v: 1, tolvikUid: uid, holderName, accounts: all, updatedAt: nowIso() });
}

/** Null when it lists no account. Throws when it does not open. */
export function openOwnEntry(uid: string, envelope: unknown): Receiving | null {
  const entry = record(decryptJsonWithKey(readKey(uid), envelope));
  const accounts = records(entry.accounts).map(receivingAccount);
  return accounts.length > 0 ? { holderName: text(entry.holderName), accounts } : null;
}

/** Why the encrypted store did not take the entry. */
export function storeFailureWords(error: unknown): string {
  const message = errorText(error);
  if (!message.includes('401')) return message || 'Publish failed';
  return `${SERVICE_NAME} holds this company’s directory entry under a different passphrase, and none of the passphrases on this Mac unlocked it. Enter the passphrase it was first published with (Sync with ${SERVICE_NAME}), then publish again.`;
}
