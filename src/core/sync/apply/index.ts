/** The one door through which an entry of a company's log reaches this Mac's tables. */

import { log } from '#core/base/log';
import { eachInSteps, inTurns } from '#core/base/steps';
import { entryHash, GENESIS_HASH } from '#core/network/chain';
import { entryIdValid, entrySigValid, type LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { loggedObject, noteReadObject, type SyncObjectRow } from '#core/sharing/objects';
import { lastQueuedState, withoutHooks } from '#core/sharing/outbox/hooks';
import { forgetFulfilled, rejoinWaiting, tellIfUndeleted } from '#core/sharing/outbox/overtaken';
import { queuedRows } from '#core/sharing/outbox/rows';
import { transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { leapsTooFar, type SyncType, syncType } from '#shared/log-types';
import { text } from '#shared/values';
import { targetFor } from '../appliers';
import { applyTxnCategoryOnly } from '../appliers/bank/transactions';
import { isOverreach } from '../appliers/records/crew';
import { keepsPositionState } from '../appliers/records/positions';
import { mayMatch, onlySendsReceipts } from '../appliers/signer';
import { isStillHeld } from '../launch/absent';
import { decide, skip, unknownIn, type Verdict } from './conflicts';
import { asItCounts, isStray, strayNote } from './gate';
import { holdEntry } from './held';
import { hashAt, recordOutcome } from './outcomes';
import { isOwnWork } from './own-entries';
import { type ApplyResult, type EntryState, type Judgement, keptAsState, stateOf } from './result';
import { withdrawSecondDraft } from './second-draft';
import { typeAgain } from './typed-figures';
import { runApplier, writeStanding } from './write';

/** What only the engine knows. */
export interface ApplyHooks {
  /** Null for a device whose key is not known here; its signature is then left to the service's check. */
  publicKeyOf(device: string): string | null;
  ownDevice(): string | null;
  /** Further ids under which this Mac wrote through older routes. The service copies what came that way into the log. */
  ownOrigins(): readonly string[];
  serviceDevice(): string | null;
  leaseHeldHere(ctx: CompanyContext, state: EntryState): boolean;
}

const CHECKS_PER_STEP = 100;

/** These appliers need the earlier body to know what an entry removes. */
const TYPES_READ_AGAIN = new Set(['account', 'card', 'doc']);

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

/** Entries are applied within transactions, and most of that time would go on their signatures. They can be checked before. */
export function checkAhead(entries: readonly LogEntry[], hooks: ApplyHooks): Promise<void> {
  return inTurns(
    eachInSteps(entries, CHECKS_PER_STEP, (entry) => {
      const publicKey = hooks.publicKeyOf(entry.device);
      checked.set(entry, { publicKey, flaw: findFlaw(entry, publicKey) });
    }),
  );
}

/**
 * Null for the entry of another device, and for an own one that is lost here. Of where an entry came from, only the
 * service's word counts.
 */
function verdictIfOwn(companyUid: string, entry: LogEntry, state: EntryState, hooks: ApplyHooks): Verdict | null {
  const { device } = entry;
  const plain = (id: unknown) => text(id).trim().toLowerCase();
  const ownDevice = hooks.ownDevice();
  if (device && device === ownDevice) return isOwnWork(companyUid, entry) ? skip('this device wrote it') : null;
  const origin = device === hooks.serviceDevice() && plain(state?.origin_device);
  const isOwn = origin && [ownDevice, ...hooks.ownOrigins()].some((id) => plain(id) === origin);
  return isOwn ? skip("this device pushed it (the network service's copy)") : null;
}

/** On which revision this Mac's change to the object was made that is in the tables and waits to be sent. */
function waitingMadeOn(companyUid: string, object: string): number | null {
  const waiting = queuedRows(companyUid, object).filter((row) => isStillHeld(companyUid, row));
  return waiting.at(-1)?.made_on ?? null;
}

/** What a document's next entry removes shows against this one, and not everybody removes something. */
function keepsEarlierState(ctx: CompanyContext, entry: LogEntry, logged: SyncObjectRow | null): boolean {
  return entry.type === 'doc' && Boolean(logged?.state) && (onlySendsReceipts(ctx, entry) || !mayMatch(ctx, entry));
}

function keepsState(type: string, rules: SyncType, state: EntryState): boolean {
  // What people edit is joined with their next change.
  if (rules.conflict === 'lww' || rules.conflict === 'state-machine' || TYPES_READ_AGAIN.has(type)) return true;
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

/** What waits here to be sent was made on an older state. It is joined with the entry, in the tables too. */
function carryOn(ctx: CompanyContext, { object }: LogEntry, { note }: Judgement): void {
  const standing = rejoinWaiting(ctx.companyUid, object, !isOverreach(note) && !isStray(note));
  if (standing) writeStanding(ctx, object, standing);
  forgetFulfilled(ctx.companyUid, object);
}

/** What waits here to be sent of an object has to go out above the stray entry that has taken its place in the log. */
function noteStray({ companyUid }: CompanyContext, entry: LogEntry, note: string): void {
  const isInTheWay = isStray(note) && !leapsTooFar(entry.rev, 0);
  if (isInTheWay && queuedRows(companyUid, entry.object).length > 0) noteReadObject(companyUid, entry, false);
}

/** Whether an entry that changes nothing here is still the newest of its object in the log. */
function isNewest(entry: LogEntry, { conflict }: SyncType, current: SyncObjectRow | null, isOwn: boolean): boolean {
  // A rewritten body must not become the one that stands.
  if (conflict === 'immutable' && !isOwn && current?.body_sha !== entry.body_sha) return false;
  // Where the latest wins, an older entry of this Mac must not stand in for a newer one that is known.
  const latestWins = conflict === 'lww' || entry.type === 'doc';
  return (isOwn && !latestWins) || !current || entry.rev >= current.rev;
}

/** An entry that counts, with what is known of it and of its object here. */
interface Incoming {
  ctx: CompanyContext;
  entry: LogEntry;
  state: EntryState;
  rules: SyncType;
  logged: SyncObjectRow | null;
  /** This Mac wrote it. Its tables may have lost it since. */
  isWrittenHere: boolean;
  /** What the log knew before stands on in place of the entry's body. */
  keepsEarlier: boolean;
  /** Its body is kept for what comes after it. */
  keepsBody: boolean;
}

/** From now on the entry is the newest that is known of its object. */
function noteNewest({ ctx, entry, rules, logged, isWrittenHere, keepsEarlier }: Incoming, withBody: boolean): void {
  // The same body still counts from somebody who may say what it does.
  const known = keepsEarlier && logged ? { ...entry, body_sha: logged.body_sha } : entry;
  noteReadObject(ctx.companyUid, known, withBody);
  // A bank's fact can return to what this Mac shared before another Mac held the bank.
  if (!isWrittenHere && rules.conflict === 'bank-wins') lastQueuedState(ctx.companyUid, entry.object).clear();
}

/** Writes the entry to the tables. `madeOn` as `waitingMadeOn` answers it. */
function take(incoming: Incoming, madeOn: number | null): Judgement {
  const { ctx, entry, state, rules, logged, isWrittenHere, keepsBody } = incoming;
  const judgement = runApplier(ctx, entry, state);
  const { applied, note } = judgement;
  if (applied === 'failed') holdEntry(ctx.companyUid, entry, 'failed', note ?? '');
  else noteNewest(incoming, keepsBody || keptAsState(note));
  if (isWrittenHere) return judgement;
  if (rules.conflict === 'lww' && !keptAsState(note)) tellIfUndeleted(ctx.companyUid, logged, state);
  const isBegunTwice = entry.type === 'rec.budget' && state?.v === 2 && !logged && madeOn === 0;
  if (isBegunTwice && applied === 'applied') withdrawSecondDraft(ctx, entry.object, state);
  return judgement;
}

/** Whether the entry changes anything here goes by the conflict rule of its type. */
function applyByRule(incoming: Incoming, hooks: ApplyHooks): Judgement {
  const { ctx, entry, state, rules, logged, isWrittenHere, keepsBody } = incoming;
  // What this Mac sent is noted as the log's state, even while the company was not here.
  const current = isWrittenHere && logged?.evt === entry.evt ? null : logged;
  const leaseHere = rules.conflict === 'bank-wins' && hooks.leaseHeldHere(ctx, state);
  const madeOn = rules.conflict === 'lww' ? waitingMadeOn(ctx.companyUid, entry.object) : null;
  const verdict = decide({ entry, state, rules, current, madeOn, leaseHere });
  if (verdict.apply) {
    const { applied, note } = take(incoming, madeOn);
    return { applied, note: note ?? verdict.note };
  }
  if (leaseHere) takeCategory(ctx, entry, state);
  // A refused step must not become the state that the next one is judged against.
  const keepsSkipped = leaseHere || (keepsBody && rules.conflict !== 'state-machine');
  if (isNewest(entry, rules, current, false)) noteNewest(incoming, keepsSkipped);
  return { applied: 'skipped', note: verdict.note };
}

/**
 * An entry that may not speak of its object is passed over. One that this Mac wrote is only noted, unless its tables have lost
 * what it says.
 */
function applyVerified(ctx: CompanyContext, verified: LogEntry, rules: SyncType, hooks: ApplyHooks): Judgement {
  const logged = loggedObject(ctx.companyUid, verified.object);
  const entry = asItCounts(ctx, verified, logged);
  const state = stateOf(entry);
  const own = verdictIfOwn(ctx.companyUid, entry, state, hooks);
  const stray = own ? null : strayNote(ctx, entry, logged);
  if (stray) {
    if (!logged) noteStray(ctx, entry, stray);
    return { applied: 'skipped', note: stray };
  }
  const keepsEarlier = keepsEarlierState(ctx, entry, logged);
  const keepsBody = keepsState(entry.type, rules, state) && !keepsEarlier;
  const incoming = { ctx, entry, state, rules, logged, isWrittenHere: own !== null, keepsEarlier, keepsBody };
  if (!own || !isStillHeld(ctx.companyUid, entry)) return applyByRule(incoming, hooks);
  if (isNewest(entry, rules, logged, true)) noteNewest(incoming, keepsBody);
  return { applied: 'skipped', note: own.note };
}

function judge(ctx: CompanyContext, entry: LogEntry, hooks: ApplyHooks): Judgement {
  const rules = syncType(entry.type);
  const unknown = unknownIn(entry);
  if (!rules || unknown) {
    holdEntry(ctx.companyUid, entry, 'unknown_type', unknown);
    return { applied: 'skipped', note: `${unknown} — kept until the app knows it` };
  }
  const flaw = flawOf(entry, hooks);
  if (flaw) return { applied: 'failed', note: flaw };
  const judgement = applyVerified(ctx, entry, rules, hooks);
  if (rules.conflict === 'lww') carryOn(ctx, entry, judgement);
  if (entry.type === 'ai.read' && judgement.applied === 'applied') typeAgain(ctx, entry);
  return judgement;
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
