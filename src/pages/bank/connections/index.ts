/** The sheets that add a company, or act on one of its bank connections. */

import { openSignIn } from '#pages/account/identity/opener';
import { openCompanyCard } from '#pages/company/card/open';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { onlyTouched } from '#pages/kit/opened';
import { raisePageEvent } from '#pages/kit/page-events';
import { sheetNote } from '#pages/kit/sheets/card';
import { toast, toastError } from '#pages/kit/toast';
import { pageEdition } from '#pages/navigation/edition';
import { setSelectedManagedClient } from '#pages/navigation/selection';
import { openSyncCenter } from '#pages/sync/centre';
import type { ManagedClient } from '#shared/managed-client';
import { actionSheet } from './action-sheet';
import { openAskTolvikForBank } from './ask-tolvik';
import { localCompanyEmail, offeredBankKinds } from './rules';

/**
 * The offer depends on the current kind as well as on the edition of the page.
 */
function bankKindPicker(initial: string, disabled = false): HTMLSelectElement {
  return select(offeredBankKinds(initial, pageEdition()), { value: initial, disabled });
}

/**
 * With inUse the bank is locked and a hint says why; the name can still be changed.
 */
export function openEditManagedClient(client: ManagedClient, { inUse }: { inUse: boolean }): void {
  const name = textInput({ value: client.label, placeholder: 'M/Y Everdeen' });
  const bank = bankKindPicker(client.bank_kind || 'tolvik', inUse);
  const hint = inUse && 'Its data is here. Add another bank as one of its own.';
  // The fields are read through a function, so that calling changes at Save sees what they hold
  // then, not what they held on opening.
  const changes = onlyTouched(() => ({ label: name.value.trim(), bank_kind: bank.value }));
  // Leaves without saving, so edits made in this sheet are dropped. closeSheet is assigned below,
  // before a click can reach this.
  const openCard = () => {
    closeSheet();
    openCompanyCard(client.id);
  };
  const closeSheet = actionSheet({
    title: 'Edit bank account',
    note: 'How this account is named in the lists, and its bank.',
    body: [
      fieldGrid(2, field('Name', name), field('Bank', bank, { hint })),
      sheetNote(
        'The company’s legal name, registration and VAT numbers, addresses and documents are on its company card — edited there and synced with the network service.',
      ),
      button('Open the company card', { onClick: openCard }),
    ],
    confirmLabel: 'Save',
    // Closes only after the update went through. An empty name or a failed call shows a message
    // and leaves the sheet open with what was typed.
    async onConfirm(close) {
      if (!name.value.trim()) return toast('The account needs a name', { tone: 'error' });
      try {
        await bridge.updateManagedClient(client.id, changes());
      } catch (error) {
        return toastError(error, 'Could not update the account');
      }
      close();
      toast('Account updated');
      // Sent after the update has succeeded, so whoever listens does not read the old roster.
      raisePageEvent('tc:roster-changed');
    },
  });
}

/**
 * A status that cannot be had counts as signed out. A person alone is not enough: with the state
 * 'signed-out' the answer is still false.
 */
async function isSignedIn(): Promise<boolean> {
  const status = await bridge.sessionStatus().catch(() => null);
  return Boolean(status?.person) && status?.state !== 'signed-out';
}

/**
 * Signed in, the person goes straight to the sync centre; otherwise the sheet explains that
 * syncing begins with signing in.
 */
export async function openSyncModal(client: ManagedClient): Promise<void> {
  if (await isSignedIn()) {
    openSyncCenter(client.id);
    return;
  }
  signInSheet(
    'Sync with the network service',
    `${client.label} syncs by itself once you sign in to Tolvik with your network service account.`,
  );
}

function signInSheet(title: string, note: string): void {
  actionSheet({
    title,
    note,
    cancelLabel: 'Not now',
    confirmLabel: 'Sign in to Tolvik',
    // Closes first, so that the sign-in does not open on top of this sheet.
    onConfirm(close) {
      close();
      openSignIn();
    },
  });
}

/**
 * Has three ways on: signed out, a form for a local company; signed in, the flow that adds a bank;
 * and if that flow cannot be loaded, the sheet that asks Tolvik by e-mail.
 */
export async function openAddManagedClient(): Promise<void> {
  if (!(await isSignedIn())) return openAddLocalAccount();
  const flow = await import('../connect/add-bank').catch(() => null);
  // Not waited for, so its errors need a catch of their own here.
  if (flow) flow.openAddBank().catch(toastError);
  else openAskTolvikForBank();
}

/**
 * Works without an account. Only the company name is required, and the bank starts as 'tolvik'.
 */
function openAddLocalAccount(): void {
  const name = textInput({ placeholder: 'M/Y Everdeen' });
  const country = textInput({ placeholder: 'e.g. MT', maxLength: 2, attributes: { spellcheck: 'false' } });
  const legalName = textInput({ placeholder: 'e.g. Everdeen Holdings Ltd' });
  const registration = textInput({ placeholder: 'e.g. HE 428817' });
  const vatNumber = textInput({ placeholder: 'e.g. CY10428817X' });
  const bank = bankKindPicker('tolvik');
  // Typing 'mt' leaves 'MT' in the field, so the code is sent in capitals however it was typed.
  country.addEventListener('input', () => {
    country.value = country.value.toUpperCase();
  });
  // Blank or only spaces becomes undefined, so an optional field left empty is sent as not given
  // rather than as an empty text.
  const given = (input: HTMLInputElement) => input.value.trim() || undefined;

  // Runs on confirming and closes the sheet itself, once the company exists. Until then each way
  // out leaves the form as it was filled in.
  async function add(close: () => void): Promise<void> {
    const label = given(name);
    if (!label) return toast('Company name is required', { tone: 'error' });
    const added = await bridge
      .addManagedClient({
        label,
        crm_email: localCompanyEmail(label),
        legal_name: given(legalName),
        registration_number: given(registration),
        vat_number: given(vatNumber),
        vat_country: given(country),
        bank_kind: bank.value,
      })
      .catch((error) => toastError(error, 'Could not add the company'));
    // The catch above has already reported the failure. What follows relies on the added company,
    // whose returned id is needed to select it.
    if (!added) return;
    close();
    toast(`Added "${added.label}" — connect the bank from Banking`);
    // The roster change is announced before the new company is selected.
    raisePageEvent('tc:roster-changed');
    setSelectedManagedClient(added.id);
  }

  actionSheet({
    title: 'Add a company',
    note: 'A company banks with the Tolvik portal, Revolut Business or Wise — each bank in its own isolated session. Add more banks to it later from its Banking tab.',
    width: 560,
    body: [
      fieldGrid(
        2,
        field('Company name', name),
        field('VAT country (ISO-2)', country),
        field('Legal name', legalName),
        field('Registration no.', registration),
        field('VAT no.', vatNumber),
        field('Bank', bank),
      ),
      sheetNote(
        'Legal name, registration no. and VAT no. are optional — printed on the account certificate; leave the legal name blank to use the name the bank holds.',
      ),
      sheetNote(
        'VAT country is optional — the company’s VAT-registration country (e.g. MT); drives reclaimable-VAT rate validation.',
      ),
    ],
    confirmLabel: 'Add',
    onConfirm: add,
  });
}
