/** Stores this Mac's own changes. A row and its log entry are written together, or not at all. Callers check the rights. */
import { isOnline } from '#core/network/installation';
import { queueEntry, revOfChange } from '#core/sharing/outbox';
import { hooksActive } from '#core/sharing/outbox/hooks';
import { primaryOf } from '#core/store/companies';
import { databaseNow, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { TOO_LONG } from '#shared/provisioning/order/rules';
import type { ItemBody, OrderBody, PlaceBody, ReceiptBody, SupplierBody } from '#shared/provisioning/records';
import { type ProvType, storedRev, tombstone, upsert } from './tables';

/**
 * An error whose message can be shown as it stands. The code lets a caller tell one refusal from
 * another. It is null except for an order that is too long, which carries TOO_LONG.
 */
export class ProvWriteError extends Error {
  override name = 'ProvWriteError';
  readonly code: number | null;

  constructor(message: string, code: number | null = null) {
    super(message);
    this.code = code;
  }
}

type Written = { rev: number };

/** Throws when the company cannot share: provisioning has no other way to its devices than the log. */
export function writer(mcId: number): { primary: number; uid: string } {
  // Entries are kept under the primary company, so a caller may pass any id that primaryOf
  // resolves. Both checks run before anything is written.
  const primary = primaryOf(mcId);
  const uid = companyUidOf(primary);
  if (!uid) throw new ProvWriteError(`This company has no Tolvik UID yet — provisioning is kept on ${SERVICE_NAME}`);
  if (!hooksActive()) {
    throw new ProvWriteError('Provisioning travels through the company’s log, which is off on this Mac');
  }
  return { primary, uid };
}

/**
 * An order gets its own message and code because the person can split it. The other kinds have no
 * such way out, so their message says that nothing was saved.
 */
function tooLarge(type: ProvType): ProvWriteError {
  return type === 'prov.order'
    ? new ProvWriteError('This order is too long to share with the company — split it in two', TOO_LONG)
    : new ProvWriteError('This is too large to share with the company, so it was not saved');
}

/**
 * The shared path of the five exported writers. It checks the company, then stores the row and
 * queues its log entry in one transaction.
 */
function write(type: ProvType, mcId: number, qzid: string, body: object | null): Written {
  const { primary, uid } = writer(mcId);
  return transaction(() => {
    // The new revision builds on the stored one, with 0 for a record that has no row yet. It is
    // read inside the transaction, so that it belongs to the very row that is replaced below.
    const rev = revOfChange(uid, qzid, storedRev(type, qzid) ?? 0);
    if (body) upsert(type, primary, qzid, rev, body);
    else tombstone(type, primary, qzid, rev, databaseNow());
    // The entry must carry the same revision as the row. A null state tells the other devices of a
    // deletion.
    const queued = queueEntry({ mcId: primary, object: qzid, type, rev, state: body, offline: !isOnline() });
    // A null answer means that the entry is too large for the log. Throwing inside the transaction
    // also undoes the row written above. Returning instead would keep a change here that no other
    // device hears of.
    if (queued === null) throw tooLarge(type);
    return { rev };
  });
}

/** A null body deletes. */
export function writeOrder(mcId: number, qzid: string, body: OrderBody | null): Written {
  return write('prov.order', mcId, qzid, body);
}

export function writeReceipt(mcId: number, qzid: string, body: ReceiptBody): Written {
  return write('prov.receipt', mcId, qzid, body);
}

export function writeSupplier(mcId: number, qzid: string, body: SupplierBody): Written {
  return write('prov.supplier', mcId, qzid, body);
}

export function writeItem(mcId: number, qzid: string, body: ItemBody): Written {
  return write('prov.item', mcId, qzid, body);
}

export function writeLocation(mcId: number, qzid: string, body: PlaceBody): Written {
  return write('prov.location', mcId, qzid, body);
}
