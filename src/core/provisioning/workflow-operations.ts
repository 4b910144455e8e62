/** The operations that move an order or a charter on. Their own work is to decide who may call what. */

import type { Operations, Sender } from '#bridge/operations';
import { refusal } from '#core/base/refusal';
import { assertBudgetReader, passesThrough } from '#core/budget/access';
import { charters } from '#core/budget/service/charters';
import { assertCan, assertRole, canAct, hasRole, mayStillRead } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import type { Ability } from '#shared/abilities';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { readReceiptLine } from '#shared/provisioning/bodies';
import { pickDocLang } from '#shared/provisioning/document-languages';
import type { Difference } from '#shared/provisioning/receiving';
import type { SupplierBody } from '#shared/provisioning/records';
import {
  idOf,
  integerOrNull,
  type JsonRecord,
  list,
  oneOf,
  record,
  text,
  textOrNull,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { assertProvReader } from './access';
import { apaStep } from './client/routes';
import { charter } from './close-out';
import { type ShareFormat, share } from './orders/share';
import { approveCount } from './stock/one-count';
import { type ApproveChoice, approve } from './workflow/approve';
import { addSupplier } from './workflow/catalogue';
import { type Draft, discardDraft, saveDraft, submit } from './workflow/drafts';
import { CODES } from './workflow/guards';
import { type Photo, photo, type ReceiveOptions, receive } from './workflow/receive';
import { type StepName, step } from './workflow/steps';

const MOST_PHOTOS = 20;

/** The company, for a person with one of the abilities. A refusal names the first. */
function allowed(id: unknown, named: Ability, ...others: Ability[]): number {
  const primary = primaryOf(idOf(id));
  // The other abilities are tried quietly first. Only when none of them holds does assertCan run,
  // and it throws for the named one, so the order of the arguments decides what the person is
  // told.
  if (!others.some((ability) => canAct(primary, ability))) assertCan(primary, named);
  return primary;
}

/**
 * For submitting an order and adding a supplier. Both abilities suffice, and the refusal speaks of
 * prov.request.
 */
function orderer(id: unknown): number {
  return allowed(id, 'prov.request', 'prov.manage');
}

/** An order can be written down at sea, however long ago the service confirmed the role. Submitting it asks for that. */
function drafter(id: unknown): number {
  const primary = primaryOf(idOf(id));
  // The same pattern as in allowed, but on the role alone: the quiet test comes first, and the
  // assertion names prov.request.
  if (!hasRole(primary, 'prov.manage')) assertRole(primary, 'prov.request');
  return primary;
}

/**
 * Either ability opens the trips. Anyone else must be a reader of the budget, and that assertion
 * is what throws.
 */
function tripReader(id: unknown): number {
  const primary = primaryOf(idOf(id));
  if (!mayStillRead(primary, 'apa.close') && !mayStillRead(primary, 'prov.request')) assertBudgetReader(primary);
  return primary;
}

/**
 * Options arrive from the page untyped, so each is narrowed here, and a value of the wrong kind
 * becomes null before receive sees it.
 */
function receiveOptionsOf({ location, photos, to_follow_at, known, seen }: JsonRecord): ReceiveOptions {
  // Ids that name no document are dropped before the list is cut to its limit. Cutting first would
  // let them take the places of real photos.
  const documents = texts(photos).filter(shaOfDocQzid);
  return {
    location: trimmedOrNull(location),
    photos: documents.slice(0, MOST_PHOTOS),
    to_follow_at: textOrNull(to_follow_at),
    known: integerOrNull(known),
    seen: textOrNull(seen),
  };
}

/**
 * Arguments come over the bridge, so their types are a promise and not a check. Each operation
 * turns the company's id into its primary company through a gate that throws when the person may
 * not, and narrows the other values before handing them on. The sender isn't used.
 */
export const provisioningWorkflowOperations = {
  provSaveDraft: (_sender: Sender, id: number, order: string | null, orderDraft: Draft, seen?: string | null) =>
    saveDraft(drafter(id), trimmedOrNull(order), record(orderDraft), textOrNull(seen)),
  provDiscardDraft: (_sender: Sender, id: number, order: string) => discardDraft(drafter(id), text(order)),
  // Only a literal true asks for sending upon approval. Any other value leaves the order unsent,
  // since sending can't be taken back.
  provSubmit: (_sender: Sender, id: number, order: string, options?: { send_when_approved?: boolean }) =>
    submit(orderer(id), text(order), record(options).send_when_approved === true),
  // The gate only lets in those who might approve. Whether this person decides this order depends
  // on its amount and routing, which approve settles.
  provApprove: (_sender: Sender, id: number, order: string, choice: ApproveChoice) =>
    approve(allowed(id, 'prov.request', 'purchases.approve'), text(order), record(choice)),
  // One gate serves several steps, so it is as wide as the widest of them. An ability that passes
  // here doesn't mean that the order's state allows the step.
  provStep: (_sender: Sender, id: number, order: string, stepName: StepName, body?: JsonRecord) =>
    step(allowed(id, 'prov.request', 'purchases.approve', 'prov.manage'), text(order), text(stepName), record(body)),
  provReceive(_sender: Sender, id: number, order: string, differences: Difference[], options?: ReceiveOptions) {
    const marked = list(differences).map(readReceiptLine);
    return receive(allowed(id, 'prov.receive'), text(order), marked, receiveOptionsOf(record(options)));
  },
  // Receipts, deliveries and orders all take photos, so any of the four abilities will do. Being
  // async, it turns a throw from the gate into a rejected promise.
  async provPhoto(_sender: Sender, id: number, order: string | null, picture: Photo) {
    const primary = allowed(id, 'receipts.add', 'prov.receive', 'prov.request', 'prov.manage');
    const { b64, mime, kind } = record(picture);
    // Both the content and its kind of file must be strings. The caller gets a refusal as an
    // answer here and not an exception.
    if (typeof b64 !== 'string' || typeof mime !== 'string') return refusal('No photo', CODES.badField);
    return photo(primary, trimmedOrNull(order), { b64, mime, kind: trimmedOrNull(kind) });
  },
  // Reading is enough to share an order. An unknown format falls back to plain text.
  provShare(_sender: Sender, id: number, order: string, format: ShareFormat, language?: string | null) {
    const primary = primaryOf(idOf(id));
    assertProvReader(primary);
    return share(primary, text(order), oneOf(format, ['pdf', 'eml']) ?? 'text', pickDocLang(language));
  },
  provCountApprove: (_sender: Sender, id: number, count: string) =>
    approveCount(allowed(id, 'prov.manage'), text(count)),
  provAddSupplier: (_sender: Sender, id: number, supplier: string | null, named: SupplierBody) =>
    addSupplier(orderer(id), trimmedOrNull(supplier), record(named)),

  // A year that isn't a whole number is passed on as 0.
  provTrips: (_sender: Sender, id: number, year: number) => charters(tripReader(id), integerOrNull(year) ?? 0),
  provCharter: (_sender: Sender, id: number, trip: string) => charter(tripReader(id), text(trip)),
  async provApaStep(_sender: Sender, id: number, trip: string, closingStep: string, body?: JsonRecord) {
    const primary = allowed(id, 'apa.close');
    const name = text(closingStep);
    // Refused before anything is sent, even though the person passed the gate for apa.close. The
    // other closing steps go on to the service.
    if (name === 'refund' && passesThrough(primary)) return refusal('Tolvik never approves a refund', CODES.notYours);
    return apaStep(primary, text(trip), name, record(body));
  },
} satisfies Operations;
