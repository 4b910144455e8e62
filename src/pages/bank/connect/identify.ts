/** Settles which company a bank without one belongs to. */

import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { radioGroup } from '#pages/kit/choice';
import { raisePageEvent } from '#pages/kit/page-events';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard, sheetNote } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName } from '#shared/bank-kinds';
import {
  assuranceWords,
  type BankIdentifyOffer,
  type IdentifyPlan,
  identifyPlan,
  identifyWords,
  type Match,
  planWords,
} from './identify-model';
import { supportLine } from './parts';
import { canTakeOver, takeOver } from './take-over';

/**
 * Stands in when a refusal comes with an empty error text.
 */
const NOT_ADDED = 'Could not add the bank — sign in to it again';

/** The core's event and the add-a-bank flow both ask about a new bank, and share one sheet. */
let inHand: { mcId: number; result: Promise<string | null> } | null = null;

/**
 * Nobody waits for the result here: the sheet attaches the bank and reports by toasts itself.
 */
export function installBankIdentifySheet(): void {
  bridge.onBankIdentified((mcId) => void openBankIdentifySheet(mcId));
}

/** Answers the uid of the company that took the bank. */
export function openBankIdentifySheet(mcId: number): Promise<string | null> {
  // A second request for the same bank gets the promise of the first, so one answer serves both
  // callers. A request for another bank meanwhile gets null at once; it is not queued.
  inHand ??= {
    mcId,
    result: identify(mcId).finally(() => {
      // Cleared after a failure too; otherwise one rejected run would be handed to every later
      // caller.
      inHand = null;
    }),
  };
  return inHand.mcId === mcId ? inHand.result : Promise.resolve(null);
}

/** Removes a bank that was added first and that no company took. Answers whether it was still there. */
export async function discardBank(mcId: number): Promise<boolean> {
  // The roster event goes out whatever the answer, so that lists are read again even when the bank
  // had already gone.
  const discarded = await orNull(bridge.bankAddDiscard(mcId));
  raisePageEvent('tc:roster-changed');
  return discarded?.ok === true;
}

/**
 * Reads the offer, plans, then attaches without a question or shows the sheet. The uid returned is
 * that of the company that took the bank, which need not be the one the person started from.
 */
async function identify(mcId: number): Promise<string | null> {
  const offer = await orNull(bridge.bankIdentifyOffer(mcId));
  if (!offer) return null;
  const roster = await orNull(bridge.listManagedClients());
  // `||` rather than `??`, so that an empty kind falls back as well as a missing one.
  const bank = bankName(roster?.find(({ id }) => id === mcId)?.bank_kind || 'tolvik');
  const plan = identifyPlan(offer);
  // A pending bank goes straight to a planned `attach`. One that was there before needs the plan
  // and `preselect` to agree: a single match A with a null `preselect` opens the sheet instead.
  const isSettled = plan.kind === 'attach' && (offer.pending || plan.company.uid === offer.preselect);
  // A silent attach that fails answers null, and so falls through to the sheet, where the person
  // can try again.
  const uid = (isSettled ? await attach(mcId, plan.company) : null) ?? (await show(mcId, offer, bank, plan));
  // Has to wait until both ways have ended without a uid, as a discard removes the bank itself.
  if (!uid && offer.pending) await discardBank(mcId);
  return uid;
}

/**
 * Reports success and failure by toasts, so callers only look at the uid. Null means that no
 * company took the bank.
 */
async function attach(mcId: number, company: Match): Promise<string | null> {
  const { uid, name } = company;
  const answer = await orRefusal(bridge.bankIdentifyAttach(mcId, uid));
  if (!answer.ok) {
    toast(answer.error || NOT_ADDED, { tone: 'error' });
    // The refusal is shown before the takeover is tried, so the person knows why the question
    // comes. `heldAt` is compared with undefined because it is a number, and 0 would fail a plain
    // truth test.
    const isFree = 'heldAt' in answer && answer.heldAt !== undefined && (await takeFromColleague(answer.heldAt, name));
    // Once the other hold is released the same attach runs again from the start, and may meet a
    // new refusal.
    return isFree ? attach(mcId, company) : null;
  }
  toast(`Added to ${answer.name} — its data goes to ${SERVICE_NAME} with the next sync`);
  raisePageEvent('tc:roster-changed');
  return uid;
}

/** The company may have this bank already, on a colleague's computer. */
async function takeFromColleague(heldAt: number, company: string): Promise<boolean> {
  if (!(await canTakeOver(heldAt))) return false;
  // No answer at all counts as not taken but shows no toast; only an explicit refusal has an error
  // to tell.
  const answer = await takeOver(heldAt, company);
  if (answer?.ok === false) toast(answer.error, { tone: 'error' });
  return answer?.ok === true;
}

/**
 * Opens the sheet and answers when it is left: a uid after an attach, null after the close button
 * or a dismissal.
 */
function show(mcId: number, offer: BankIdentifyOffer, bank: string, plan: IdentifyPlan): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>();
  // `sheet` is declared further down. That works because this runs only from the sheet's own
  // controls, after `openSheet` has returned.
  const finish = (uid: string | null) => {
    sheet.close();
    resolve(uid);
  };
  const { offered, preselect, pending, supportEmail } = offer;
  const switchTo = plan.kind === 'switch' ? plan.company : null;
  const hasOffer = offered.length > 0;
  let chosen: Match | undefined;

  const leaveLabel = pending ? 'Cancel' : 'Not now';
  const close = button(hasOffer ? leaveLabel : 'Close', { onClick: () => finish(null) });
  const primary = button('', { kind: 'primary', onClick: attachChosen });
  // Keeps the chosen company, the primary button's label and its disabled state in step. A uid
  // that is null or not on offer clears the choice and disables the button.
  function choose(uid: string | null): void {
    chosen = offered.find((company) => company.uid === uid);
    primary.disabled = !chosen;
    const verb = switchTo ? 'Link to' : 'Add it to';
    setButtonLabel(primary, chosen ? `${verb} ${chosen.name}` : 'Choose the company');
  }
  async function attachChosen(): Promise<void> {
    if (!chosen) return;
    // Leaving now would discard the bank in the middle of its attaching.
    sheet.setBusy(true);
    // This button calls `finish` itself, which would answer null and so lead to the discard.
    close.disabled = true;
    const uid = await attach(mcId, chosen);
    sheet.setBusy(false);
    close.disabled = false;
    // After a failure the sheet stays open with its choice, so another company or another try is
    // possible.
    if (uid) finish(uid);
  }
  // Must come after both buttons exist and before `needsChoice` and `firstFocus`, which read what
  // it sets. A switch starts on its own company, whatever `preselect` says.
  choose(switchTo?.uid ?? preselect);

  // The plan's title and body override the general ones. `extra` survives because `planWords`
  // never returns it, and spreading its null adds nothing.
  const words = { ...identifyWords(offer, bank), ...planWords(plan, offer, bank) };
  // Two matches always show the radio group, even with one preselected. A single match shows it
  // only if it was not preselected, since the primary button would otherwise stay disabled with no
  // way to choose.
  const needsChoice = !switchTo && hasOffer && (offered.length > 1 || !chosen);
  const choices = offered.map((match) => ({ value: match.uid, label: match.name, hint: assuranceWords(match) }));
  const label = `The companies ${SERVICE_NAME} matched`;
  const body = [
    needsChoice && radioGroup(choices, { label, value: preselect, cards: true, onChange: choose }),
    ...words.extra.map((line) => sheetNote(line)),
    supportLine('Questions? Write to ', { to: supportEmail, subject: `${bank} — whose account is it?` }),
  ];
  const card = sheetCard({
    title: words.title,
    note: words.body,
    body,
    footer: [close, hasOffer && primary],
    width: 500,
  });
  // A disabled button cannot take the focus, so with no choice made yet none is named.
  const firstFocus = primary.disabled ? undefined : primary;
  const sheet = openSheet({ card, focus: hasOffer ? firstFocus : close, onDismiss: () => finish(null) });
  return promise;
}
