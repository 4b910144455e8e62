/** Looks into the outbox, and plays the service's answers without a network. */
import { generateKeyPairSync } from 'node:crypto';
import { publicKeyB64 } from '#core/network/ed25519';
import { entrySigner } from '#core/network/entry';
import { takeBatch } from '#core/sharing/outbox/batch';
import { applyReceipts, type Receipt, type ReceiptSummary } from '#core/sharing/outbox/receipts';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { signRows } from '#core/sharing/outbox/signing';
import { sql } from '#core/store/db';
import { type JsonRecord, parseJson, record } from '#shared/values';

const { privateKey } = generateKeyPairSync('ed25519');

const IDENTITY = {
  actor: 'qz:person:3f0c2d1e-5b6a-4c7d-8e9f-0a1b2c3d4e5f',
  device: `qz:device:${'d'.repeat(64)}`,
  publicKey: publicKeyB64(privateKey),
  sign: entrySigner(privateKey),
};

/** Every row, or those of a type, oldest first, with the body parsed as `state`. */
export function outboxRows(type: string | null = null): (OutboxRow & { state: JsonRecord })[] {
  return sql<OutboxRow>('SELECT * FROM entries_outbox WHERE type = coalesce(?, type) ORDER BY id')
    .all(type)
    .map((row) => ({ ...row, state: record(parseJson(row.body)) }));
}

/** Signs the next batch, as if it were now on its way. */
export function signBatch(): OutboxRow[] {
  const rows = takeBatch();
  signRows(rows, IDENTITY);
  return rows;
}

/** Gives every row of a batch, by default the next, the same answer. */
export function answerBatch(answer: Omit<Receipt, 'evt'> = { status: 'applied' }, rows = signBatch()): ReceiptSummary {
  const receipts = rows.map(({ evt }) => ({ ...answer, evt: evt ?? '' }));
  return applyReceipts(rows, receipts);
}
