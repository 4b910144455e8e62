/** The accounts that a card spends from. */
import type { CardLinkedAccount } from '#core/bank/portal/cards';
import type { BankId } from '#core/bank/records';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { openSheet } from '#pages/kit/sheets';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { sheetCard } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { emptyState, loadInto, loadingState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { WalletAccount, WalletCard } from '#shared/bank-records';
import { joinPresent, plural } from '#shared/text';
import { cardIdFor, linkCandidates } from './model';
import { tellFailure } from './verification';

type Account = Pick<WalletAccount, 'id' | 'name' | 'number' | 'amount' | 'currency'>;

/**
 * What the rows and the add button need from the open sheet. Its reload redraws the list after a
 * change.
 */
interface LinkedCard {
  mcId: number;
  cardId: BankId;
  name: string;
  reload(): Promise<void>;
}

export function openLinkedAccounts(card: WalletCard, mcId: number): void {
  // The arrow delays the lookup of the constant declared further down. Naming it directly here
  // would throw, because it has no value yet when this object is built.
  const linked: LinkedCard = { mcId, cardId: cardIdFor(card, 'admin'), name: card.name, reload: () => reload() };
  const host = el('div');
  const footer = [
    button('+ Add account', { onClick: () => addAccounts(linked) }),
    button('Done', { kind: 'primary', onClick: () => sheet.close() }),
  ];
  const title = `Linked accounts — ${card.name}`;
  // The Done button above refers to this constant too, which works because its handler runs only
  // on a click, after the sheet exists.
  const sheet = openSheet({ card: sheetCard({ title, body: host, footer, width: 560 }) });
  // The read is tied to the sheet's signal, and the returned function is what the rows call to
  // read and draw again.
  const reload = loadInto(host, {
    signal: sheet.signal,
    read: () => bridge.bankCardLinkedAccounts(mcId, linked.cardId),
    draw: (accounts) =>
      accounts.length > 0
        ? list(accounts.map((account) => linkedRow(linked, account)))
        : emptyState({ compact: true, text: 'No linked accounts yet. Click “+ Add account” to link one.' }),
    loading: loadingState(),
  });
}

function accountWords({ number, amount, currency }: Account): string {
  return joinPresent([number, fmtMoney(amount, currency)]);
}

/**
 * Each change is sent to the bank first, then announced, then the whole list is read again, so the
 * default chip moves by what the bank says and not by a guess. If the call fails, neither the
 * toast nor the reload happens and the rejection goes back to whoever ran the handler.
 */
function linkedRow({ mcId, cardId, name, reload }: LinkedCard, account: CardLinkedAccount): HTMLElement {
  async function makeDefault(): Promise<void> {
    await bridge.bankCardSetDefaultAccount(mcId, cardId, account.id);
    toast('Default account updated');
    await reload();
  }
  async function unlink(): Promise<void> {
    const message = `Unlink "${account.name}" from ${name}?`;
    if (!(await confirmSheet({ title: 'Unlink account', message, confirmLabel: 'Unlink', danger: true }))) return;
    await bridge.bankCardUnlinkAccount(mcId, cardId, account.id);
    toast('Account unlinked');
    await reload();
  }
  return listRow({
    title: account.name,
    subtitle: accountWords(account),
    end: [
      account.isDefault
        ? chip('Default', 'ok')
        : button('Make default', { size: 'small', title: 'Make default for this card', onClick: makeDefault }),
      button('Unlink', { kind: 'caution', size: 'small', title: 'Unlink from card', onClick: unlink }),
    ],
  });
}

async function addAccounts({ mcId, cardId, name, reload }: LinkedCard): Promise<void> {
  // The three reads run side by side. A failed currency read becomes an empty list, which means no
  // limit when candidates are chosen, while a failure of either other read is reported and ends
  // the flow.
  const read = await Promise.all([
    bridge.bankAccounts(mcId),
    bridge.bankCardLinkedAccounts(mcId, cardId),
    bridge.bankCardAvailableCurrencies(mcId, cardId).catch(() => []),
  ]).catch((error) => toastError(error, 'Could not load accounts'));
  if (!read) return;
  const [accounts, linked, currencies] = read;
  const candidates = linkCandidates(accounts, linked, currencies);
  // The wording depends on the currency list: when there is one, accounts may still be unlinked
  // but in a currency the card does not take, so the allowed ones are named.
  if (candidates.length === 0) {
    return toast(
      currencies.length === 0
        ? 'All your accounts are already linked to this card'
        : `No accounts left to link (allowed currencies: ${currencies.join(', ')})`,
    );
  }
  const picked = await pickAccounts(name, candidates);
  // Null means the form was left without confirming, so nothing is sent.
  if (!picked) return;
  try {
    await bridge.bankCardLinkAccounts(mcId, cardId, picked);
  } catch (error) {
    // The helper returns null, and void turns that into the undefined this function promises.
    return void tellFailure('Link failed', error);
  }
  toast(`Linked ${plural(picked.length, 'account')}`);
  await reload();
}

/**
 * Resolves to the chosen ids in the order of the candidates, or to null when the form is
 * dismissed.
 */
async function pickAccounts(cardName: string, candidates: readonly Account[]): Promise<BankId[] | null> {
  const count = muted('None selected');
  // Boxes and candidates are matched by position, so both lists must keep the same order. The
  // state is read afresh at each call, and the ids keep their original type.
  const picked = (): BankId[] => candidates.filter((_, index) => ticks[index]?.input.checked).map(({ id }) => id);
  const onChange = () => {
    // A count of zero is falsy and reads "None selected", while two ticks read "2 selected".
    count.textContent = `${picked().length || 'None'} selected`;
  };
  const ticks = candidates.map((account) => checkbox(account.name, { hint: accountWords(account), onChange }));
  const form = formSheet({
    title: `Link account to ${cardName}`,
    note: 'Pick one or more accounts to link as funding sources for this card.',
    body: stack({}, ticks),
    aside: count,
    confirmLabel: 'Link selected',
    // Null lets the form through and a text holds it open, so a confirmed result has at least one
    // id.
    onSubmit: () => (picked().length > 0 ? null : 'Select at least one account'),
  });
  return (await form.done) ? picked() : null;
}
