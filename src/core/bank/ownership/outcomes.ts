/** What follows when a holder check allows a bank, and when it refuses one. */
import { attempt } from '#core/base/background';
import { log } from '#core/base/log';
import { countStored } from '#core/ledger/transaction-lists';
import { clearStored } from '#core/ledger/transactions';
import { restoreWallets, snapshotWallets, type WalletSnapshot } from '#core/ledger/wallets';
import { requeueStoppedLane } from '#core/sharing/outbox/lanes';
import { companyNameOf } from '#core/store/companies';
import { type BankKind, bankName } from '#shared/bank-kinds';
import type { BankRefusal, BankRefusalKind } from '#shared/bank-refusal-words';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { clippedOrNull, type JsonRecord } from '#shared/values';
import { recordAccessEvent } from '../access-events';
import { releaseBankConnection } from '../lease';
import { logoutFromBank } from '../router';
import { setOwnershipLocal, supportEmail } from './banking';
import { isEmptyEvidence, type OwnershipEvidence } from './evidence';
import { clearEvidence, clearRefusal, networkWordOf, storedEvidence, storeEvidence, storeRefusal } from './standing';
import type { GoodStanding } from './verdict';

/** A bank connection to which the check applies. */
export interface CheckedBank {
  /**
   * `mcId` is the bank on this Mac; `uid` and `conn` are the company and its connection, which
   * together name the lane to the network service.
   */
  mcId: number;
  uid: string;
  conn: string;
  kind: BankKind;
}

/** What a bank had on this Mac before a sign-in. A refusal keeps an established bank's data, and clears a new one's. */
export interface Holdings {
  established: boolean;
  snapshot: WalletSnapshot | null;
}

/**
 * The company comes as raw JSON; refusalOf picks and clips the fields it shows.
 */
export interface Objection {
  kind: BankRefusalKind;
  reasons?: string[];
  /** As the network service holds it. */
  company?: JsonRecord;
}

export function logOwnership(mcId: number, line: string): void {
  log.info(`[ownership] mc=${mcId}: ${line}`);
}

/**
 * Any one trace is enough: wallets, a stored row, evidence or a word from the network. A bank can
 * thus be established with a null snapshot, and refuseBank then hands that null to restoreWallets.
 */
export function holdingsOf(mcId: number): Holdings {
  const snapshot = snapshotWallets(mcId);
  return {
    established: Boolean(snapshot || countStored(mcId) > 0 || storedEvidence(mcId) || networkWordOf(mcId)),
    snapshot,
  };
}

/**
 * The company's name is the service's if it gave one, then the local one, then 'this company';
 * `||` also passes over an empty local name. Without evidence, as when the bank could not be read,
 * both holder fields are null.
 */
export function refusalOf(
  bank: CheckedBank,
  { kind, reasons = [], company = {} }: Objection,
  evidence?: OwnershipEvidence,
): BankRefusal {
  return {
    kind,
    reasons,
    bankName: bankName(bank.kind),
    bankKind: bank.kind,
    company: {
      name: clippedOrNull(company.name, 255) ?? (companyNameOf(bank.mcId) || 'this company'),
      legalName: clippedOrNull(company.legal_name, 255),
      registrationNumber: clippedOrNull(company.registration_number, 64),
    },
    holder: { name: evidence?.holder_name ?? null, registrationNumber: evidence?.registration_number ?? null },
    companyUid: bank.uid,
    supportEmail: supportEmail(),
    at: nowIso(),
  };
}

export async function allowBank(
  { mcId, uid, conn }: CheckedBank,
  standing: GoodStanding,
  evidence: OwnershipEvidence,
): Promise<void> {
  // Empty evidence is not stored, so a read that gave nothing does not overwrite what an earlier
  // one proved.
  if (!isEmptyEvidence(evidence)) storeEvidence(mcId, evidence);
  // The refusal goes before the lane is queued again; if clearing it throws, the lane is not
  // requeued.
  await attempt(`[ownership] mc=${mcId}: opening the lane`, () => {
    clearRefusal(mcId);
    requeueStoppedLane(uid, conn);
  });
  setOwnershipLocal(uid, conn, standing);
}

export async function refuseBank(
  bank: CheckedBank,
  refusal: BankRefusal,
  { established, snapshot }: Holdings,
): Promise<void> {
  const { mcId, uid, conn } = bank;
  const { kind, reasons, at } = refusal;
  // The session is closed while the lease is still held. The other way round, somebody else could
  // take the lease while this session was still open.
  await attempt(`[ownership] mc=${mcId}: logout`, () => logoutFromBank(mcId));
  await attempt(`[ownership] mc=${mcId}: giving up the lease`, () => releaseBankConnection(mcId));

  // A failure here is logged and not thrown, so that the refusal below is still stored and
  // recorded.
  try {
    if (established) restoreWallets(mcId, snapshot);
    else clearStored(mcId);
  } catch (error) {
    logOwnership(
      mcId,
      `${established ? 'wallets not restored' : 'stored rows not cleared'} (${errorText(error, 100)})`,
    );
  }
  // One sign-in with somebody else's login says nothing against the data that an established bank already has.
  const stopsLane = !established || kind === 'review' || kind === 'unchecked' || networkWordOf(mcId) === 'mismatch';
  // An established bank refused for 'mismatch' keeps its lane unless the network's own word is a
  // mismatch too; refused for 'review' or 'unchecked', it is stopped. A new bank is stopped for
  // any kind.
  if (stopsLane) storeRefusal(mcId, { refused: kind, at, uid, conn });
  // Evidence left behind would make holdingsOf count the bank as established at the next sign-in,
  // and a second refusal would then keep its data.
  if (!established) clearEvidence(mcId);

  recordAccessEvent(mcId, 'bank.ownership.refused', { kind, reasons, bank: bank.kind });
  const why = reasons.length > 0 ? `${kind}: ${reasons.join(', ')}` : kind;
  logOwnership(
    mcId,
    `${bank.kind} refused (${why}) — session closed, ${established ? 'the mirror kept' : 'rows cleared'}`,
  );
}
