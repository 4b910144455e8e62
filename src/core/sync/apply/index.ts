/** The one door through which an entry of a company's log reaches this Mac's tables. */

import { log } from '#core/base/log';
import { eachInSteps, inTurns } from '#core/base/steps';
import { entryHash, GENESIS_HASH } from '#core/network/chain';
import { entryIdValid, entrySigValid, type LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { loggedObject, noteReadObject } from '#core/sharing/objects';
import { queuedRows } from '#core/sharing/outbox';
import { lastQueuedState, withoutHooks } from '#core/sharing/outbox/hooks';
import { TAKEN_BACK } from '#core/sharing/outbox/receipts';
import { transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { type SyncType, syncType } from '#shared/log-types';
import { text } from '#shared/values';
import { targetFor } from '../appliers';
import { applyTxnCategoryOnly } from '../appliers/bank/transactions';
import { keepsPositionState } from '../appliers/records/positions';
import { isStillHeld } from '../launch/absent';
import { decide, skip, type Verdict } from './conflicts';
import { holdEntry } from './held';
import { hashAt, recordOutcome } from './outcomes';
import { type ApplyResult, type EntryState, keptAsState, stateOf } from './result';

/** What only the engine knows. */
export interface ApplyHooks {
  /** Null for a device whose key is not known here; its signature is then left to the service's check. */
  publicKeyOf(device: string): string | null;
  ownDevice(): string | null;
  /** Further ids under which this Mac wrote through older routes. */
  ownOrigins(): readonly string[];
  leaseHeldHere(ctx: CompanyContext, state: EntryState): boolean;
}

type Judgement = Pick<ApplyResult, 'applied' | 'note'>;

const CHECKS_PER_STEP = 100;
const UNKNOWN_TYPE = 'unknown type (2180)';

/** These appliers need the earlier body to know what an entry removes, or to take back a change that was refused. */
const TYPES_READ_AGAIN = new Set(['account', 'card', 'rec.category', 'doc', ...TAKEN_BACK]);

/** What the check of an entry found, and with which key: an earlier entry of its page may bring another. */
const checked = new WeakMap<LogEntry, { publicKey: string | null; flaw: string | null }>();

function findFlaw(entry: LogEntry, publicKey: string | null): string | null {
  if (!entryIdValid(entry)) return 'id does not match the canonical form (2170)';
  return publicKey && !entrySigValid(entry, publicKey) ? 'signature does not verify (2171)' : null;
}

function flawOf(entry: LogEntry, hooks: ApplyHooks): string | null {
  const publicKey = hooks.publicKeyOf(entry.device);
  const earlier = checked.get(entry);
  return earlier?.publicKey === publicKey ? earlier.flaw : findFlaw(entry, publicKey);
}

/** A page is applied in one transaction, and most of that time would go on its signatures. They can be checked before. */
export function checkAhead(entries: readonly LogEntry[], hooks: ApplyHooks): Promise<void> {
  return inTurns(
    eachInSteps(entries, CHECKS_PER_STEP, (entry) => {
      const publicKey = hooks.publicKeyOf(entry.device);
      checked.set(entry, { publicKey, flaw: findFlaw(entry, publicKey) });
    }),
  );
}

/** Null for the entry of another device. */
function verdictIfOwn(entry: LogEntry, state: EntryState, hooks: ApplyHooks): Verdict | null {
  const plain = (id: unknown) => text(id).trim().toLowerCase();
  const ownDevice = hooks.ownDevice();
  const origin = plain(state?.origin_device);
  if (origin && [ownDevice, ...hooks.ownOrigins()].some((id) => plain(id) === origin)) {
    return skip("this device pushed it (the network service's copy)");
  }
  return entry.device && entry.device === ownDevice ? skip('this device wrote it') : null;
}

/** The revision of this Mac's change to the object that is in the tables and waits to be sent; 0 when none does. */
function waitingHere(companyUid: string, object: string): number {
  const waiting = queuedRows(companyUid, object).filter((row) => isStillHeld(companyUid, row));
  return Math.max(0, ...waiting.map(({ rev }) => rev));
}

function keepsState(type: string, rules: SyncType, state: EntryState): boolean {
  if (rules.conflict === 'state-machine' || TYPES_READ_AGAIN.has(type)) return true;
  return targetFor(type) === null || keepsPositionState(type, state);
}

/** The row itself is this Mac's to know, but its category still travels. */
function takeCategory(ctx: CompanyContext, entry: LogEntry, state: EntryState): void {
  if (entry.type !== 'txn' || entry.op === 'delete' || !state) return;
  try {
    withoutHooks(() => applyTxnCategoryOnly(ctx, state));
  } catch (error) {
    log.debug(`[sync] category of entry ${entry.seq} not taken: ${errorText(error, 200)}`);
  }
}

export function runApplier(ctx: CompanyContext, entry: LogEntry, state: EntryState): Judgement {
  const applier = targetFor(entry.type);
  try {
    const note = applier && withoutHooks(() => transaction(() => applier(ctx, entry, state)));
    return { applied: 'applied', note };
  } catch (error) {
    return { applied: 'failed', note: errorText(error, 200) };
  }
}

function applyVerified(ctx: CompanyContext, entry: LogEntry, rules: SyncType, hooks: ApplyHooks): Judgement {
  const state = stateOf(entry);
  const logged = loggedObject(ctx.companyUid, entry.object);
  const written = verdictIfOwn(entry, state, hooks);
  const own = written && isStillHeld(ctx.companyUid, entry) ? written : null;
  // What this Mac sent is noted as the log's state, even while the company was not here.
  const current = written && !own && logged?.evt === entry.evt ? null : logged;
  const leaseHere = rules.conflict === 'bank-wins' && hooks.leaseHeldHere(ctx, state);
  const waiting = rules.conflict === 'lww' ? waitingHere(ctx.companyUid, entry.object) : 0;
  const verdict = own ?? decide({ entry, state, rules, current, waiting, leaseHere });
  const keepBody = keepsState(entry.type, rules, state);

  function noteEntry(keeps: boolean): void {
    noteReadObject(ctx.companyUid, entry, keeps);
    // A bank's fact can return to what this Mac shared before another Mac held the bank.
    if (!written && rules.conflict === 'bank-wins') lastQueuedState(ctx.companyUid, entry.object).clear();
  }

  if (!verdict.apply) {
    const isPassedOver = !own && leaseHere;
    if (isPassedOver) takeCategory(ctx, entry, state);
    // A refused step must not become the state that the next one is judged against.
    const refusedStep = !own && rules.conflict === 'state-machine';
    // Where the latest wins, an older entry of this Mac must not stand in for a newer one that is known.
    const latestWins = rules.conflict === 'lww' || entry.type === 'doc';
    const advances = (own && !latestWins) || !current || entry.rev >= current.rev;
    if (advances) noteEntry(isPassedOver || (keepBody && !refusedStep));
    return { applied: 'skipped', note: verdict.note };
  }

  const { applied, note } = runApplier(ctx, entry, state);
  if (applied === 'failed') holdEntry(ctx.companyUid, entry, 'failed', note ?? '');
  else noteEntry(keepBody || keptAsState(note));
  return { applied, note: note ?? verdict.note };
}

function judge(ctx: CompanyContext, entry: LogEntry, hooks: ApplyHooks): Judgement {
  const rules = syncType(entry.type);
  if (!rules) {
    holdEntry(ctx.companyUid, entry, 'unknown_type', UNKNOWN_TYPE);
    return { applied: 'skipped', note: `${UNKNOWN_TYPE} — kept until the app knows it` };
  }
  const flaw = flawOf(entry, hooks);
  return flaw ? { applied: 'failed', note: flaw } : applyVerified(ctx, entry, rules, hooks);
}

/** Call it inside a transaction. A failing applier is caught here; an error of the bookkeeping is not. */
export function applyEntry(ctx: CompanyContext, entry: LogEntry, prevHash: string, hooks: ApplyHooks): ApplyResult {
  const { seq, evt, object, type } = entry;
  const result = { seq, evt, object, type, ...judge(ctx, entry, hooks) };
  recordOutcome(ctx.companyUid, entry, entryHash(entry.prev ?? prevHash, entry), result);
  return result;
}

/** Applies the entry that the service named as an object's current one when it refused a push as stale. */
export function adoptCurrent(ctx: CompanyContext, current: LogEntry, hooks: ApplyHooks): ApplyResult {
  const prevHash = hashAt(ctx.companyUid, (current.seq ?? 1) - 1) ?? GENESIS_HASH;
  return transaction(() => applyEntry(ctx, current, prevHash, hooks));
}
