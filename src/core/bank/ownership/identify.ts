/** A bank signed in to without a company is offered to those that its holder matches. Only the person attaches it. */

import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { inTurns } from '#core/base/steps';
import { hasFeature } from '#core/identity/features';
import { sessionActive } from '#core/identity/session-store';
import { tellUnshared } from '#core/ledger/stored-notices';
import { personCall, statusWords } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { personUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { shareUnsentRecords } from '#core/sharing/records/local';
import { ensureConnectionUid } from '#core/store/companies/connections';
import { transaction } from '#core/store/db';
import { setConnectionUid, setTolvikUid } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { normalizeCompanyUid } from '#shared/managed-client';
import { plural } from '#shared/text';
import { clearPending, pendingAdd } from '../access/pending-add';
import { recordAccessEvent } from '../access-events';
import { guardBankConnection } from '../lease';
import { recordLeaseState } from '../lease/state';
import { buildEvidence, givesEvidence, isEmptyEvidence, type OwnershipEvidence } from './evidence';
import { readFirst, reportedKindOf } from './first-read';
import { type IdentifyOffer, type NamedCompany, parseIdentify } from './offer';
import { storeEvidence } from './standing';

/**
 * The limit is exclusive: at exactly 23 hours the offer is gone.
 */
const OFFER_LIFE_MS = 23 * HOUR_MS;

/**
 * The evidence stays with the offer that it led to, so that attachIdentified can store it without
 * reading the bank again.
 */
interface KeptOffer {
  offer: IdentifyOffer;
  keptAt: number;
  evidence: OwnershipEvidence;
}

/** While the bank is being added, `hint` is the company that the person started from. */
export type ShownOffer = IdentifyOffer & { pending?: true; hint?: string | null };

/**
 * One offer for each managed client, by its id. A new sign-in replaces it, an attachment removes
 * it, and freshOffer drops it once it is too old.
 */
const keptOffers = perRun(() => new Map<number, KeptOffer>());

function logIdentify(mcId: number, line: string): void {
  log.info(`[identify] mc=${mcId}: ${line}`);
}

/** Null when no offer could be made, for whatever reason: the sign-in goes on either way. */
export async function identifyAfterLogin(mcId: number): Promise<IdentifyOffer | null> {
  // The reported kind is a plain string here; givesEvidence narrows it to a kind that readFirst
  // and buildEvidence take.
  const kind = reportedKindOf(mcId);
  if (!sessionActive() || !hasFeature('entity_matching') || !givesEvidence(kind) || !isOnline()) return null;
  // The old offer goes before the bank is read. If the read or the request then fails, no offer
  // from an earlier sign-in, perhaps of another holder, is left to be attached.
  keptOffers().delete(mcId);

  // A failed read becomes null, from which buildEvidence makes empty evidence, and with that the
  // service is not asked at all.
  const read = await readFirst(mcId, kind).catch((error) => {
    logIdentify(mcId, `the first read failed (${errorText(error, 100)}) — nothing to identify`);
    return null;
  });
  const evidence = buildEvidence(kind, read);
  const offer = isEmptyEvidence(evidence) ? null : await askWhose(mcId, evidence);
  if (!offer) return null;

  // The offer is kept before the event goes out, so that a listener that calls identifyOffer at
  // once finds it. An answer that offers no company is kept and announced as well.
  keptOffers().set(mcId, { offer, keptAt: now(), evidence });
  emit('bankIdentified', mcId);
  const offered = plural(offer.offered.length, 'company', 'companies');
  logIdentify(mcId, `${offer.status} — ${offered} offered${offer.preselect ? ' (one preselected)' : ''}`);
  return offer;
}

/**
 * A request that throws and a status other than 200 both end as null with a line in the log. The
 * hint tells the service which company the person started from.
 */
async function askWhose(mcId: number, evidence: OwnershipEvidence): Promise<IdentifyOffer | null> {
  const hint = pendingAdd(mcId)?.hint ?? undefined;
  const body = { ...evidence, connection_uid: ensureConnectionUid(mcId) ?? undefined, company_uid: hint };
  const answer = await personCall('POST', personUrl('banks/identify'), null, body).catch(() => null);
  if (answer?.status === 200) return parseIdentify(answer.data);
  logIdentify(
    mcId,
    answer ? `not identified (${statusWords(answer)})` : `${SERVICE_NAME} could not be reached — nothing offered`,
  );
  return null;
}

/**
 * Age is checked when an offer is asked for, not by a timer. One kept at 10:00 is still given at
 * 08:59 the next day, and is deleted by the first call from 09:00 on.
 */
function freshOffer(mcId: number): KeptOffer | null {
  const kept = keptOffers().get(mcId);
  if (kept && now() - kept.keptAt < OFFER_LIFE_MS) return kept;
  keptOffers().delete(mcId);
  return null;
}

/**
 * The hint and the pending mark go into a copy, so the kept offer stays as the service gave it
 * when the pending add is later cleared.
 */
export function identifyOffer(mcId: number): ShownOffer | null {
  const offer = freshOffer(mcId)?.offer ?? null;
  const pending = pendingAdd(mcId);
  return offer && pending ? { ...offer, hint: pending.hint, pending: true } : offer;
}

/** The company with that uid, while the bank is offered to it. */
export function offeredCompany(mcId: number, companyUid: string): NamedCompany | undefined {
  // parseCompany stores uids in lower case, so the wanted one has to be normalized before the two
  // are compared.
  const wanted = normalizeCompanyUid(companyUid);
  return freshOffer(mcId)?.offer.offered.find(({ uid }) => uid === wanted);
}

/** With `heldAt`, the company has this bank already, as that managed client, and its connection was refused. */
export type Attachment = { ok: true; name: string } | { ok: false; error: string; heldAt?: number };

/**
 * The checks come first, then the writes to the database, then the clean-up in memory, and last
 * the work that may take time. Each check that fails returns before anything has changed.
 */
export function attachIdentified(mcId: number, companyUid: string): Attachment {
  const kept = freshOffer(mcId);
  // The search covers only `offered`. A company that is in review, or whose connection the person
  // may not hold, cannot be attached even when its uid is passed in.
  const company = offeredCompany(mcId, companyUid);
  if (!kept || !company) {
    const error = `This bank can only be added to a company ${SERVICE_NAME} matched to its holder — sign in to the bank again.`;
    return { ok: false, error };
  }
  if (uidOf(mcId)) return { ok: false, error: 'This bank is already under a company.' };

  const { uid, name, decision, assurance, connectionUid, tolvikAdmin } = company;
  // The writes stand or fall together, so the bank cannot end up with a company uid but without
  // that company's connection uid or the evidence for the match.
  transaction(() => {
    setTolvikUid(mcId, uid);
    setConnectionUid(mcId, connectionUid);
    storeEvidence(mcId, kept.evidence);
    shareUnsentRecords(mcId);
  });
  // This comes after the transaction: if that throws, the offer is still there for another try.
  // Once it is gone, a second call for the same bank is refused as not offered.
  keptOffers().delete(mcId);
  clearPending(mcId);
  recordAccessEvent(mcId, 'bank.connect', { via: 'identify', decision, assurance, connection: connectionUid });
  // The log names the assurance, or 'accept' where there is none: 'strong' by an administrator
  // reads "strong, Tolvik admin".
  const how = `${assurance ?? 'accept'}${tolvikAdmin ? ', Tolvik admin' : ''}`;
  logIdentify(mcId, `added to the company ${SERVICE_NAME} matched (${how})`);
  // Neither task is awaited, so the person gets the answer before the earlier rows are shared or
  // the lease is settled.
  background(`[identify] mc=${mcId}: sharing what was read before`, () => inTurns(tellUnshared(mcId)));
  background(`[identify] mc=${mcId}: taking the lease`, () => takeLease(mcId));
  return { ok: true, name };
}

/** Until now no colleague could know of the session. Without an answer this Mac goes on as the one that reads the bank. */
async function takeLease(mcId: number): Promise<void> {
  // Only 'unknown' is replaced, by a lease held locally. Every other state stays as
  // guardBankConnection left it.
  const { state } = await guardBankConnection(mcId);
  if (state.status === 'unknown') recordLeaseState(mcId, { status: 'held', safeguard: 'local-only' });
}
