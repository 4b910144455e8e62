/** What can be done with one bank from its chip. */

import type { BankConnectionSummary, BankEntityOverview } from '#core/bank/entity';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import type { MenuEntry } from '#pages/kit/menu';
import { raisePageEvent } from '#pages/kit/page-events';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast, toastError } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { TAKE_OVER, takeOver } from '../connect/take-over';
import { openEditManagedClient } from '../connections';
import { bankRights } from '../rights';
import { totalsText } from '../totals';
import { rosterRow } from './company';
import type { ChipsSource } from './index';
import { type ChipAction, chipActions } from './model';
import { ACTION_WORDS, toConn } from './words';

interface Target {
  source: ChipsSource;
  overview: BankEntityOverview;
  bank: BankConnectionSummary;
}

/**
 * The question and the act of something that needs a yes. The first three go to the confirm sheet,
 * the rest is for part to use afterwards.
 */
interface Parting {
  title: string;
  message: string;
  confirmLabel: string;
  run: () => Promise<{ ok: boolean; error?: string }>;
  done: string;
  failed: string;
}

const signIn = ({ source, bank }: Target) => source.signIn(bank.mcId);

/**
 * The Record type makes the compiler ask for a handler whenever ChipAction grows. The three
 * sign-in actions differ only in their label. signIn is a const and must stand above this table,
 * while the function declarations are hoisted.
 */
const RUN: Record<ChipAction, (target: Target) => unknown> = {
  signin: signIn,
  'signin-code': signIn,
  authorise: signIn,
  connect,
  refresh: ({ source, bank }) => source.refreshBank(bank.mcId),
  statement: ({ source, bank }) => source.statement(bank.mcId),
  edit,
  'forget-login': forgetLogin,
  disconnect,
  remove,
};

export function chipMenu(target: Target): MenuEntry[] {
  const { bank, overview } = target;
  const rights = bankRights();
  const actions = chipActions(toConn(bank, overview.canAdd), rights);
  // With the keys that the service keeps, a bank is live on every Mac, and only the one that holds it can pay.
  const canTakeOver = rights.mayHold && bank.state === 'connected' && bank.lease === 'held-elsewhere';
  const isDangerous = (action: ChipAction) => action === 'disconnect' || action === 'remove';
  // The separator goes in once, before the first dangerous action: with refresh, statement, edit
  // and disconnect it stands right above disconnect. For the other actions that entry is false.
  const entries = actions.flatMap((action): MenuEntry[] => [
    action === actions.find(isDangerous) && 'separator',
    { label: ACTION_WORDS[action], danger: isDangerous(action), onSelect: () => RUN[action](target) },
  ]);
  // chipActions answers an empty list only in the view-only edition; this heading then says why
  // there is nothing to choose.
  const nothing = entries.length === 0 && { heading: `From ${SERVICE_NAME} — nothing to do here` };
  const takeover = canTakeOver && { label: TAKE_OVER, onSelect: () => takeOverHere(target) };
  return [{ heading: bank.bankName }, nothing, takeover, ...entries];
}

async function takeOverHere({ source, bank }: Target): Promise<void> {
  const answer = await takeOver(bank.mcId, bank.label);
  // No answer ends it without a toast or a new read. A refusal still goes on to the read below.
  if (!answer) return;
  if (answer.ok) toast('The bank connection is now on this Mac');
  else toastError(answer.error, 'Could not take over');
  await source.changed();
}

/**
 * Shared with the Connect button on the chip itself. Only Revolut has a set-up of its own, which
 * is loaded when it is first asked for and needs both the company's primary and the record to
 * fill. Other kinds go through the ordinary sign-in, and changed is not called for them here.
 */
export async function connect(target: Target): Promise<unknown> {
  const { source, overview, bank } = target;
  if (bank.kind !== 'revolut') return signIn(target);
  await (await import('../connect/add-bank')).connectRevolutNow(overview.primaryId, bank.mcId);
  return source.changed();
}

async function edit({ bank }: Target): Promise<void> {
  // A failed lookup and a record that is not in the roster both give null, and no editor opens.
  const client = await rosterRow(bank.mcId).catch(() => null);
  if (client) openEditManagedClient(client, bank);
}

/** The banks are read again whatever the outcome, so that something half done is shown as it now stands. */
async function part({ source }: Target, { run, done, failed, ...question }: Parting): Promise<void> {
  // A declined question has changed nothing, so the banks are not read again.
  if (!(await confirmSheet({ ...question, danger: true }))) return;
  // The act can fail in two ways, by answering ok: false or by rejecting. Both end in an error
  // toast, and the catch keeps a rejection from skipping the read below.
  try {
    const answer = await run();
    if (answer.ok) toast(done);
    else toastError(answer.error, failed);
  } catch (error) {
    toastError(error, failed);
  }
  await source.changed();
}

function forgetLogin(target: Target): Promise<void> {
  const { mcId, bankName } = target.bank;
  return part(target, {
    title: `Forget your bank login on ${SERVICE_NAME}?`,
    message: `Tolvik deletes the login you saved for ${bankName}; no device can use it any more, and ${bankName} will ask for your username and password again. You can save it again the next time you sign in.`,
    confirmLabel: 'Forget it',
    // Wrapped in a function so that nothing is removed before part has its yes.
    run: () => bridge.bankLoginRemove(mcId),
    done: `Your bank login is no longer kept on ${SERVICE_NAME}`,
    failed: 'Could not remove it — try again',
  });
}

/** What becomes of them is only heard from the bank. */
async function waitingAt({ mcId, bankName }: BankConnectionSummary): Promise<string | null> {
  // A null answer is taken as no payments: the question can still be asked, only without this
  // sentence.
  const payments = (await orNull(bridge.paymentList(mcId))) ?? [];
  // The id is compared as well, so that the count does not rely on the list holding this bank's
  // payments alone.
  const count = payments.filter((each) => each.managedClientId === mcId && each.status === 'awaiting_bank').length;
  if (count === 0) return null;
  // The verb follows the count: "waits" for 1, "wait" for 2.
  return `${plural(count, 'payment')} ${pluralWord(count, 'waits', 'wait')} at ${bankName} and can still be released there.`;
}

/** Of a bank that was closed nobody can read that its money has left. */
function stillCounted({ totals }: BankConnectionSummary): string | null {
  // An empty record passes this test too, so a bank without totals adds no sentence. One amount
  // other than zero is enough for the warning, even a negative one.
  if (Object.values(totals).every((amount) => amount === 0)) return null;
  return `If it is being closed, move its money and refresh it first: the ${totalsText(totals)} of its last sync would be counted for good.`;
}

/**
 * Payments at the bank are looked up before the sheet opens, because its message has to be
 * complete by then. The two warnings are null when they do not apply, and joinPresent leaves them
 * out.
 */
async function disconnect(target: Target): Promise<void> {
  const { mcId, bankName } = target.bank;
  const message = `This Mac signs out of ${bankName} and forgets its bank sign-in. Its ledger stays on ${SERVICE_NAME} and keeps counting in ${target.overview.companyName}’s totals as of its last sync. You can sign in to it again at any time.`;
  return part(target, {
    title: `Disconnect ${bankName}?`,
    message: joinPresent([message, stillCounted(target.bank), await waitingAt(target.bank)], ' '),
    confirmLabel: 'Disconnect',
    run: () => bridge.bankDisconnectConnection(mcId),
    done: `${bankName} disconnected on this Mac`,
    failed: 'Could not disconnect — try again',
  });
}

/**
 * chipActions offers this only for a droppable Revolut set-up, which is what lets the message say
 * that nothing is held.
 */
function remove(target: Target): Promise<void> {
  const { mcId, bankName } = target.bank;
  return part(target, {
    title: `Remove ${bankName}?`,
    message: `${bankName} was never connected on this Mac, so nothing of it is held. It leaves ${target.overview.companyName}’s banks; you can add it again at any time.`,
    confirmLabel: 'Remove',
    async run() {
      // The event is raised after a failure as well, so that listeners look at the roster again. A
      // rejection passes through finally to the catch in part; getting beyond this line is what
      // counts as success.
      await bridge.deleteManagedClient(mcId).finally(() => raisePageEvent('tc:roster-changed'));
      return { ok: true };
    },
    done: `${bankName} removed`,
    failed: 'Could not remove it — try again',
  });
}
