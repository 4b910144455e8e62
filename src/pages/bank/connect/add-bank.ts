/** Adds a bank: to a company that is picked first, or first of all, its holder then telling whose it is. */

import type { BankAddTarget } from '#core/bank/revolut/setup/start';
import { getStatus } from '#pages/account/identity';
import { refreshRoster } from '#pages/companies/roster';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { openBanking } from '#pages/navigation/ledger-link';
import { getSelectedManagedClient } from '#pages/navigation/selection';
import { SERVICE_NAME } from '#shared/addresses';
import { BANKS, bankName, isPortalKind } from '#shared/bank-kinds';
import { normalizeCompanyUid, type RosterEntry } from '#shared/managed-client';
import { openAskTolvikForBank } from '../connections/ask-tolvik';
import { openConnectorSheet } from './connector';
import { discardBank, openBankIdentifySheet } from './identify';
import { openBankLoginSheet } from './login';
import { type PickOption, pickOne } from './pick-one';

/**
 * The result is awaited but not used. A caller passes it to redraw its own view after the flow.
 */
type Reload = () => unknown;

const NOT_ADDED = 'Could not add the bank — try again';

/**
 * Written out here and filtered from otherBanks(), so it stands first and is listed once. Its
 * value also decides between startRevolut and the other ways to add a bank.
 */
const REVOLUT: PickOption<string> = {
  value: 'revolut',
  name: 'Revolut Business',
  blurb: 'Connect it yourself — about two minutes. Nobody at Tolvik needs to do anything.',
  beta: true,
};

/** `company` is any bank of the company that the person is on. */
export async function openAddBank({
  company,
  reload,
}: {
  company?: number | null;
  reload?: Reload;
} = {}): Promise<void> {
  // Null and undefined both fall back to the company that is selected in the app.
  const from = company ?? getSelectedManagedClient();
  // Neither failure stops the flow by itself. Without flags the company is asked first; without
  // targets the list is empty and the person is led to ask Tolvik.
  const [flags, all] = await Promise.all([orNull(bridge.featureFlags()), orNull(bridge.bankAddTargets())]);
  const targets = (all ?? []).filter(({ canAdd }) => canAdd);
  if (targets.length === 0) return openAskTolvikForBank();
  await (flags?.entity_matching ? addBankFirst : addCompanyFirst)(targets, from, reload);
}

async function addCompanyFirst(targets: BankAddTarget[], from: number | null, reload?: Reload): Promise<void> {
  // companyFor is tried first, so the question appears only when neither the current company nor a
  // single target settles it. Leaving the question ends the flow before any record exists.
  const target =
    (await companyFor(targets, from)) ??
    (await pickOne({
      title: 'Add a bank',
      note: 'Which company is it for?',
      options: companyOptions(targets, 'Add the bank to this company'),
    }));
  if (!target) return;
  // An administrator picks from the full list of banks. Anyone else sees Revolut and the offer of
  // another bank.
  const isAdministrator = getStatus()?.godmode === true;
  const kind = await pickOne({
    title: `Add a bank to ${target.name}`,
    note: 'The bank joins this company, and every total here includes it. Nothing is sent to the bank until you authorise it.',
    options: [REVOLUT, ...(isAdministrator ? otherBanks() : [])],
    offersOtherBank: !isAdministrator,
  });
  if (!kind) return;
  // Reload also runs when connecting failed or was given up, because the new record may exist by
  // then.
  await (kind === REVOLUT.value ? startRevolut(target.primaryId) : addConnection(target.primaryId, kind));
  await reload?.();
}

async function addBankFirst(targets: BankAddTarget[], from: number | null, reload?: Reload): Promise<void> {
  const blurb = `Sign in to the bank here; ${SERVICE_NAME} finds the company it belongs to.`;
  // Only portal kinds can go before their company: addPortalBankFirst opens the login sheet for
  // them and identifies the holder afterwards. Other kinds are left out of this list.
  const portals = otherBanks().filter(({ value }) => isPortalKind(value));
  const kind = await pickOne({
    title: 'Add a bank',
    note: `Choose the bank. You sign in to it first; ${SERVICE_NAME} then finds which of your companies holds the account — you choose only when more than one does.`,
    options: [REVOLUT, ...portals.map((portal) => ({ ...portal, blurb }))],
    offersOtherBank: true,
  });
  if (!kind) return;
  // A portal bank leaves here without a chosen company; `from` merely goes along to the core with
  // the new record.
  if (kind !== REVOLUT.value) {
    await addPortalBankFirst(kind, from, reload);
    return;
  }
  // Revolut still needs its company up front, since startRevolut creates the record under a
  // primary id.
  const target =
    (await companyFor(targets, from)) ??
    (await pickOne({
      title: `Which company is ${REVOLUT.name} for?`,
      note: 'Only the companies where you may connect banks are listed.',
      options: companyOptions(targets, `Connect ${REVOLUT.name} for this company`),
    }));
  if (!target) return;
  await startRevolut(target.primaryId);
  await reload?.();
}

function otherBanks(): PickOption<string>[] {
  return BANKS.filter(({ kind }) => kind !== REVOLUT.value).map(({ kind, name, blurb, beta }) => ({
    value: kind,
    name,
    blurb,
    beta,
  }));
}

/**
 * The option's value is the target object itself, so the pick can be used without looking it up
 * again.
 */
function companyOptions(targets: BankAddTarget[], blurb: string): PickOption<BankAddTarget>[] {
  return targets.map((target) => ({ value: target, name: target.name, blurb }));
}

/**
 * A failed read gives an empty roster. Callers must therefore have a fallback for an entry they do
 * not find.
 */
async function readRoster(): Promise<RosterEntry[]> {
  return (await orNull(bridge.listManagedClients())) ?? [];
}

/** The company that needs no asking: the one the person is on, or the only one. */
async function companyFor(targets: BankAddTarget[], wanted: number | null): Promise<BankAddTarget | undefined> {
  // With a single target there is nothing to choose, even if the person is on another company.
  if (targets.length === 1) return targets[0];
  // `wanted` may be any bank of the company, while targets are keyed by the primary one. If bank
  // 12 has primary 10, the target with primaryId 10 is sought. A bank that is not in the roster,
  // or has no primary, is tried under its own id, and null finds no target, so the person is
  // asked.
  const primary = (await readRoster()).find(({ id }) => id === wanted)?.entity_primary_id ?? wanted;
  return targets.find(({ primaryId }) => primaryId === primary);
}

/** Awaits a new bank's record, and tells the page of it or of the failure. */
async function created<Added extends { ok: true }>(
  call: Promise<Added | { ok: false; error: string }>,
): Promise<Added | null> {
  // Refusals have been told to the person by the time null is returned, so callers just stop. An
  // empty error text is replaced by the general one.
  const answer = await orRefusal(call);
  if (!answer.ok) {
    toast(answer.error || NOT_ADDED, { tone: 'error' });
    return null;
  }
  // Raised as soon as the record exists, before any sign-in, so the page knows of the bank even if
  // the next sheet is closed.
  raisePageEvent('tc:roster-changed');
  return answer;
}

/** The router knows a bank only once the roster has it. */
async function openBank(primaryId: number, managedId: number): Promise<void> {
  await refreshRoster();
  openBanking(primaryId, { bank: managedId });
}

async function addConnection(primaryId: number, kind: string): Promise<void> {
  // No sheet opens here: the person lands on the new bank's page.
  const added = await created(bridge.bankAddConnection(primaryId, kind));
  if (added) await openBank(primaryId, added.managedClientId);
}

async function startRevolut(primaryId: number): Promise<void> {
  // The record comes first because the connector sheet works on a managed id. It is not removed
  // here when the person leaves that sheet unconnected.
  const added = await created(bridge.bankRevolutStart(primaryId));
  if (added) await connectRevolutNow(primaryId, added.managedClientId);
}

/** Opens the connector sheet of a Revolut Business record, and answers whether it connected. */
export async function connectRevolutNow(primaryId: number, managedId: number): Promise<boolean> {
  // The two reads are independent. A missing roster entry only costs the label, which falls back
  // to the bank's name; without the capabilities the sheet cannot be built.
  const [roster, caps] = await Promise.all([readRoster(), orNull(bridge.bankCapabilities(managedId))]);
  if (!caps) {
    toast('Could not open Revolut Business — try again', { tone: 'error' });
    return false;
  }
  const label = roster.find(({ id }) => id === managedId)?.label ?? REVOLUT.name;
  const isConnected = await openConnectorSheet(managedId, label, caps);
  // Raised whether or not the bank connected, and before openBank reads the roster anew.
  raisePageEvent('tc:roster-changed');
  if (isConnected) {
    toast('Bank connected — loading data…');
    await openBank(primaryId, managedId);
  }
  return isConnected;
}

/** Answers the uid of the company that took the bank. A bank that none takes is discarded. */
async function addPortalBankFirst(kind: string, from: number | null, reload?: Reload): Promise<string | null> {
  // The steps build on each other: create the record without a company, sign in, identify the
  // holder, then either open the bank under that company or discard it.
  const added = await created(bridge.bankAddFirst(kind, from));
  if (!added) return null;
  const { managedClientId: mcId, label } = added;
  const isConnected = await openBankLoginSheet(mcId, label, bankName(kind));
  // Identifying needs a signed-in bank. A login that was left unfinished skips the sheet and ends
  // at discardBank.
  const identified = isConnected ? await openBankIdentifySheet(mcId) : null;
  // Read only after the identify sheet has closed, so the entries reflect what was settled there.
  const roster = await readRoster();
  const own = roster.find(({ id }) => id === mcId);
  // The company from the identify sheet wins. If it gave none, the uid that the record itself
  // bears in the roster is used.
  const uid = normalizeCompanyUid(identified ?? own?.tolvik_uid);
  if (isConnected && uid) {
    // The page is opened by the company's primary id, which another bank of the same company can
    // supply. For new bank 20 and a sibling 12 with primary 10, that is openBank(10, 20); if 12
    // has no primary, openBank(12, 20). Without a sibling the record's own entry serves, and at
    // last its own id. In the other cases the record is discarded, and the toast follows only if
    // the bank had connected.
    const sibling = roster.find(({ id, tolvik_uid }) => id !== mcId && normalizeCompanyUid(tolvik_uid) === uid) ?? own;
    await openBank(sibling?.entity_primary_id ?? sibling?.id ?? mcId, mcId);
  } else if ((await discardBank(mcId)) && isConnected) {
    // Nobody could be asked whose it is, so no sheet has said that it goes again.
    toast(NOT_ADDED, { tone: 'error' });
  }
  await reload?.();
  // An unfinished login answers null even if the record already carries a uid.
  return isConnected ? uid : null;
}
