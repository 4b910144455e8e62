/** What people do, through the bridge as a page would. Each action tells the model, and answers what happened. */
import { headOfCategory, SPENDING_CATEGORIES } from '#shared/budget/heads';
import type { CardOp } from '#shared/company/card/records';
import { isOneOf } from '#shared/values';
import { succeeded } from '#testing/fixtures/provisioning';
import { changeAsset, useForm } from './assets';
import { readBank, returnPayment } from './banks';
import { NEXT_YEAR } from './belongings';
import { spendCash, strikeCash } from './cash';
import { change } from './change';
import { factsOf } from './facts';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND, type Office } from './office';
import { approveAgain, changeOrder, draftOrder, receiveOrder, submitOrder, supplierReplies } from './ordering';
import { payFromToPay, payInParts, paySalary } from './owed';
import { addBonus, approvePay, correctBonus } from './pay';
import { askOwner, cancelPayment, cancelWhileSending, ownerDecides, ownerPays, payBill, resumePayment } from './paying';
import type { ActionName } from './plan';
import { nth } from './random';
import { changeRole, holds, restoreRole } from './roles';

/**
 * With no transfers the answer is an empty string, so callers always have text to build a fact's
 * name from.
 */
function transferOf({ transferIds }: Office, pick: number): string {
  return nth(transferIds, pick) ?? '';
}

/** A note's text begins with the number of the step that wrote it, which names it on every device. */
function ownNote(mac: Mac, pick: number) {
  // The tag is whatever stands before the first colon: "12: as of step 30" gives "12". It is
  // sorted as text, so "10" comes before "9". That is harmless, as the order only has to be
  // independent of the note ids.
  const notes = mac.rows<{ id: string; transferId: string; tag: string }>(`
    SELECT note_id AS id, transfer_id AS transferId, substr(body, 1, instr(body, ':') - 1) AS tag
    FROM transaction_notes WHERE own AND deleted_at IS NULL ORDER BY tag`);
  return nth(notes, pick);
}

/**
 * The step number goes into both the fact's name and the body, so two notes on one transfer remain
 * separate facts, and ownNote can later read the number back from the text.
 */
const addNote: Action = (office, mac, { number, picks }) => {
  const [transferId, body] = [transferOf(office, picks[0]), `${number}: as first written`];
  return change(office, mac, `note ${number} ${transferId}`, body, () =>
    mac.bridge.notesAdd(mac.mcId, transferId, body),
  );
};

const editNote: Action = async (office, mac, step) => {
  const note = ownNote(mac, step.picks[0]);
  // With no note of its own to edit, the device adds one, so the step still writes something.
  if (!note) return addNote(office, mac, step);
  // The old tag stays in front. When step 30 edits note 12, the body becomes "12: as of step 30"
  // and the fact is still the one that began as note 12. Putting the new number first would cut
  // the note off from its history.
  const body = `${note.tag}: as of step ${step.number}`;
  return change(office, mac, `note ${note.tag} ${note.transferId}`, body, () =>
    mac.bridge.notesEdit(mac.mcId, note.id, body),
  );
};

const deleteNote: Action = async (office, mac, { picks }) => {
  const note = ownNote(mac, picks[0]);
  if (!note) return NOTHING_AT_HAND;
  // Null as the value means that the fact is gone, here as in the other actions that remove
  // something.
  return change(office, mac, `note ${note.tag} ${note.transferId}`, null, () =>
    mac.bridge.notesDelete(mac.mcId, note.id),
  );
};

/** Where nobody has chosen, each device guesses. No line of this year's budget takes these, so its report stays the same. */
const CATEGORIES = SPENDING_CATEGORIES.filter((category) => !isOneOf(headOfCategory(category), ['O03', 'O11']));

/** No transaction gets the same category twice, so that a value tells which write it came from. */
const chooseCategory: Action = async (office, mac, { picks }) => {
  const transferId = transferOf(office, picks[0]);
  const name = `category ${transferId}`;
  // Takes the first category that the model has never seen written for this transfer, by whichever
  // device. Once all are used up, the transfer has nothing left to choose.
  const category = CATEGORIES.find((each) => !office.model.wasWritten(name, each));
  if (!category) return NOTHING_AT_HAND;
  return change(office, mac, name, category, () => mac.bridge.bankSetCategory(mac.mcId, transferId, category));
};

const clearCategory: Action = async (office, mac, { picks }) => {
  const transferId = transferOf(office, picks[0]);
  const name = `category ${transferId}`;
  // Looks at what this device itself holds, not at the model: a category chosen elsewhere that
  // hasn't arrived here can't be cleared here.
  if (!factsOf(mac).has(name)) return NOTHING_AT_HAND;
  return change(office, mac, name, null, () => mac.bridge.bankSetCategory(mac.mcId, transferId, null));
};

/**
 * Reports to the model directly instead of through change, because the outcome of the reading
 * decides how the write is recorded.
 */
const addDocument: Action = async ({ clock, model, papers }, mac, { picks }) => {
  const paper = nth(papers, picks[0]);
  if (!paper) return NOTHING_AT_HAND;
  const [name, write] = [`document ${paper.number}`, { value: 'held', by: mac.name }];
  // The reader needs the network.
  const wasRead = await clock.run(mac.bridge.invoiceParse(mac.mcId, paper.path)).then(Boolean, () => false);
  // An empty answer and a rejected call both count as not read. Neither proves that nothing was
  // kept, so the write is then left in doubt rather than dropped.
  if (wasRead) model.acknowledged(name, write);
  else model.inDoubt(name, write);
  return `${paper.number} ${wasRead ? 'added' : 'could not be read'}`;
};

const linkDocument: Action = async (office, mac, { picks }) => {
  // Sorted by invoice number rather than row id, so that the choice doesn't depend on the order in
  // which this device stored the documents.
  const query = "SELECT id, invoice_number AS number FROM parsed_invoices WHERE number GLOB 'INV-*' ORDER BY number";
  const document = nth(mac.rows<{ id: number; number: string }>(query), picks[0]);
  if (!document) return NOTHING_AT_HAND;
  const transferId = transferOf(office, picks[1]);
  return change(office, mac, `link ${document.number} ${transferId}`, 'active', async () => {
    // A refusal comes back as an answer and not as an error. Throwing makes it a failed call, so
    // that it can't pass for a link that was made.
    const result = await mac.bridge.docLinksCreate(document.id, transferId);
    if (!result.ok) throw new Error(`The link was refused: ${JSON.stringify(result)}`);
  });
};

const unlinkDocument: Action = async (office, mac, { picks }) => {
  // The query builds the same name that linkDocument gives the fact, "link", number and transfer
  // with single spaces. Change one and the other must follow, or the removal is recorded against a
  // fact that nobody wrote.
  const links = mac.rows<{ id: number; name: string }>(`
    SELECT document_links.id, 'link ' || invoice_number || ' ' || transfer_id AS name
    FROM document_links JOIN parsed_invoices ON parsed_invoices.id = invoice_id
    WHERE invoice_number GLOB 'INV-*' ORDER BY name`);
  const link = nth(links, picks[0]);
  if (!link) return NOTHING_AT_HAND;
  return change(office, mac, link.name, null, () => mac.bridge.docLinksRemove(link.id));
};

const changeBudgetLine: Action = async (office, mac, { number, picks }) => {
  const line = nth(office.lines, picks[0]) ?? '';
  // The amount grows with the step, so different steps write different values, and it divides
  // evenly by twelve: step 7 writes 84000, or 7000 a month.
  const amount = 12_000 * number;
  return change(office, mac, `budget ${line}`, String(amount), async () => {
    succeeded(await mac.bridge.b0250SetYear(mac.mcId, NEXT_YEAR, line, amount));
  });
};

/**
 * The order matters: change reports the write first, and only afterwards is it marked as lost for
 * a device whose role lacks people.admin.
 */
async function editCard(office: Office, mac: Mac, name: string, value: string, op: CardOp) {
  const done = await change(office, mac, name, value, () =>
    office.clock.run(mac.bridge.companyCardEdit(mac.mcId, [op])),
  );
  // The service refuses it, and the card says so.
  if (!holds(office, mac, 'people.admin')) office.model.lost(name, mac.name);
  return done;
}

const changeCard: Action = (office, mac, { number, picks }) => {
  const field = nth(['phone', 'website'], picks[0]) ?? '';
  // The step number makes each value traceable to its write: step 7 gives a phone number ending in
  // 1007. The ending keeps its four digits up to step 8999.
  const value = field === 'phone' ? `+356 2100 ${1000 + number}` : `https://${number}.example`;
  return editCard(office, mac, `card ${field}`, value, { kind: 'set', path: `contact.${field}`, value });
};

/**
 * The street carries the step number and also names the fact, so every step adds an address of its
 * own and none competes with another for a value.
 */
const addAddress: Action = (office, mac, { number }) => {
  const fields = { address: `Quay ${number}` };
  const op = { kind: 'item', list: 'addresses.list', ref: null, fields } as const;
  return editCard(office, mac, `address ${fields.address}`, 'held', op);
};

/**
 * The Record type ties this table to the plan: a name in ActionName without an entry here, or an
 * entry the plan doesn't know, fails to compile.
 */
export const ACTIONS: Record<ActionName, Action> = {
  'add a note': addNote,
  'edit a note': editNote,
  'delete a note': deleteNote,
  'choose a category': chooseCategory,
  'clear a category': clearCategory,
  'add a document': addDocument,
  'link a document': linkDocument,
  'unlink a document': unlinkDocument,
  'change a budget line': changeBudgetLine,
  'change the company card': changeCard,
  'add an address': addAddress,
  'change an asset': changeAsset,
  'use a form': useForm,
  'draft an order': draftOrder,
  'change an order': changeOrder,
  'submit an order': submitOrder,
  'receive an order': receiveOrder,
  'have the supplier change an order': supplierReplies,
  'approve an order again': approveAgain,
  'spend cash': spendCash,
  'strike out a cash entry': strikeCash,
  'add a bonus': addBonus,
  'correct a bonus': correctBonus,
  'approve the pay': approvePay,
  'sync the company': async ({ clock }, mac) => {
    // A sync writes no fact, so the model isn't told. Its last error becomes the answer of the
    // step, and an empty string means there was none.
    const { lastError } = await clock.run(mac.bridge.networkSyncNow(mac.mcId));
    return lastError ?? '';
  },
  'read the bank': (office, mac, { bank }) => readBank(office, mac, bank),
  pay: payBill,
  'pay from To Pay': payFromToPay,
  'pay a bill in parts': payInParts,
  'pay a salary': paySalary,
  'ask the owner': askOwner,
  'have the owner decide': ownerDecides,
  'have the owner pay in Wise': ownerPays,
  'resume a payment': resumePayment,
  'cancel a payment': cancelPayment,
  'cancel while a colleague sends': cancelWhileSending,
  'have the bank return a payment': returnPayment,
  'get another role': changeRole,
  'get the own role back': restoreRole,
};
