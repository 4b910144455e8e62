/** What opens under a line of the ledger: the bank's facts, the counterparty, the documents and the notes. */
import type { TransactionLink } from '#core/documents/transaction-links';
import { drawerDocsRefresh } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { classes, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { failedState } from '#pages/kit/states';
import { renderNotesCard } from '#pages/sync/notes-card';
import { appendWhereSheWas } from '#pages/vessel/where/pane';
import type { BankDocument, StoredTransaction } from '#shared/bank-records';
import { joinPresent, plural } from '#shared/text';
import { isUuid } from '#shared/values';
import { runEnrichmentFlow } from '../counterparty';
import { renderChainSection } from '../documents/chain';
import type { ChainContext } from '../documents/chain/context';
import { buildTxnDetailInfo } from '../facts';
import { setPartyLines, totalsWords } from '../facts/lines';
import { makeLinkChip, previewBankAttachment } from '../row/cells';
import { isCardLike } from '../row/words';
import { openInvoicePicker } from './invoice-picker';
import './drawer.css';

interface Payment {
  /** The payment's own bank. */
  managedId: number;
  transferId: string;
  txn: StoredTransaction;
  /** The bank's detail was read, so a fee that is not there was not charged. */
  feeKnown: boolean;
}

interface Loaded {
  localLinks: TransactionLink[];
  bankAttachments: BankDocument[];
  isOnNetwork: boolean;
}

/**
 * A list that cannot be read counts as empty, so the bank is not found in it and the drawer opens
 * all the same.
 */
async function isOnNetwork(mcId: number): Promise<boolean> {
  const clients = await bridge.listManagedClients().catch(() => []);
  return isUuid(clients.find(({ id }) => id === mcId)?.tolvik_uid?.trim());
}

/**
 * The local links are the one read that may fail the whole drawer, which then offers a retry.
 * Attachments that cannot be read become an empty list, and card payments are not asked for any.
 */
async function load({ managedId, transferId, txn }: Payment): Promise<Loaded> {
  return {
    localLinks: await bridge.linksList(managedId, transferId),
    bankAttachments: isCardLike(txn) ? [] : await bridge.bankTransferAttachments(managedId, transferId).catch(() => []),
    isOnNetwork: await isOnNetwork(managedId),
  };
}

async function appendThisYear(facts: HTMLElement, { managedId, txn }: Payment): Promise<void> {
  // Empty strings become null, so that the history is asked for by what is really known. With
  // neither an account nor a name there is nobody to look up.
  const party = { account: txn.partnerAccount || null, name: txn.partnerName || null };
  if (!party.account && !party.name) return;
  const history = await bridge.bankCounterpartyHistory(managedId, party).catch(() => null);
  // A failed read and a count of 0 end alike: the facts get no "This year" line.
  if (!history?.count) return;
  const words = joinPresent([plural(history.count, 'payment'), totalsWords(history.totals)]);
  setPartyLines(facts, 'history', [['This year', words]]);
}

function chainContext(holder: HTMLElement, payment: Payment, loaded: Loaded): ChainContext {
  const { managedId, transferId, txn } = payment;
  const { localLinks, bankAttachments } = loaded;
  // These are the bank's files that already have a local link. Leaving them out of `uncachedBank`
  // keeps a file from appearing twice. The ids are compared as text, hence the `String` below.
  const kept = localLinks.filter((link) => link.link_type === 'bank_attachment').map((link) => link.bank_attachment_id);
  // Paints the whole drawer again, loads included. That is more than the `draw` in `paintChain`,
  // which replaces the documents alone.
  const repaint = () => renderDetails(holder, payment);
  return {
    managedId,
    transferId,
    txn,
    isCard: isCardLike(txn),
    localLinks,
    uncachedBank: bankAttachments.filter(({ id }) => !kept.includes(String(id))),
    repaint,
    onBankAttachmentClick: (attachment) => previewBankAttachment(managedId, transferId, attachment),
    makeLinkChip,
    openCrmPicker: () => openInvoicePicker(managedId, transferId, repaint, txn),
    crmLoggedIn: loaded.isOnNetwork,
  };
}

/** The local links, and a key that differs whenever the chain would be drawn differently. */
async function readChain({ managedId, transferId }: Payment) {
  // The compliance record is part of the key as well as the links, so a change in either one
  // redraws the chain. If one of the two reads fails, the result is null and no key is made from
  // half an answer.
  const reads = Promise.all([bridge.linksList(managedId, transferId), bridge.complianceGet(managedId, transferId)]);
  const answers = await reads.catch(() => null);
  return answers && { localLinks: answers[0], key: JSON.stringify(answers) };
}

/** Draws the documents into a slot and keeps them current. A new chain is drawn in full before it replaces the old. */
async function paintChain(
  slot: HTMLElement,
  holder: HTMLElement,
  payment: Payment,
  loaded: Loaded,
  onChanged: () => void,
): Promise<void> {
  // The key of the draw that started last, which need not have finished. The draws and the refresh
  // handler share it.
  let chainKey: string | undefined;
  async function draw(localLinks: TransactionLink[], key: string | undefined): Promise<boolean> {
    // Set before the wait, so that a later draw can overtake this one. If B starts while A is
    // still rendering, A comes back, finds B's key here and throws its own result away.
    chainKey = key;
    const fresh = el('div');
    await renderChainSection(fresh, chainContext(holder, payment, { ...loaded, localLinks }));
    if (chainKey !== key) return false;
    // The old chain stays visible up to this point, so the slot does not flash empty during a
    // redraw.
    fill(slot, fresh);
    return true;
  }
  // Registered before the first read, so a refresh asked for meanwhile is not lost. It answers
  // true only if a new chain was put in place.
  drawerDocsRefresh.set(holder, async () => {
    const chain = slot.isConnected && (await readChain(payment));
    // The slot is looked at once more, because the drawer may have closed during the read. An
    // equal key means that the chain would look the same.
    if (!chain || chain.key === chainKey || !slot.isConnected) return false;
    // Runs for later changes and not for the first draw, as the counterparty's lines have to
    // follow the documents only when these change.
    onChanged();
    return draw(chain.localLinks, chain.key);
  });
  // If this read fails, the links from `load` are drawn without a key. The next refresh that
  // succeeds then differs from it and draws the chain anew.
  const first = await readChain(payment);
  await draw(first?.localLinks ?? loaded.localLinks, first?.key);
}

/** The notes card keeps itself current, so a drawer that is painted again keeps it, with what is being typed. */
function notesSlot(holder: HTMLElement, { managedId, transferId }: Payment): HTMLElement {
  // The search has to come before `paintDetails` fills the holder, which takes the old grid out of
  // the page.
  const earlier = holder.querySelector<HTMLElement>('.drawer-notes');
  if (earlier) return earlier;
  const slot = el('div', { class: 'drawer-notes' });
  renderNotesCard(slot, { managedId, transferId });
  return slot;
}

async function paintDetails(holder: HTMLElement, payment: Payment, loaded: Loaded): Promise<void> {
  const { managedId, transferId, txn, feeKnown } = payment;
  const info = buildTxnDetailInfo(txn, feeKnown);
  const facts = el('div', { class: 'drawer-facts' }, info);
  // The old slot is used again with its content, so a repaint shows the earlier documents until
  // the new ones are ready.
  const chain = holder.querySelector<HTMLElement>('.drawer-chain') ?? el('div', { class: 'drawer-chain' });
  const side = el('div', { class: 'drawer-side' }, chain, notesSlot(holder, payment));
  // Without any facts the column is left out and the documents take the grid alone.
  const grid = el('div', { class: classes('drawer-grid', !info && 'solo') }, info && facts, side);
  // The grid must be in the holder before `paintChain` runs, since its refresh handler gives up on
  // a slot that is not connected.
  fill(holder, grid);
  // Started but not awaited, so the documents need not wait for the counterparty. It resolves to a
  // function, which the last line calls whenever the documents change.
  const enriched = runEnrichmentFlow({ facts, grid, txn, managedId, transferId, drawer: holder });
  // This and the next call add to the facts whenever they are ready, and neither holds up the
  // chain.
  void appendWhereSheWas(facts, managedId, transferId);
  void appendThisYear(facts, payment);
  await paintChain(chain, holder, payment, loaded, () => void enriched.then((followDocuments) => followDocuments()));
}

/** Loads a payment's drawer and paints it. Called again, it paints it anew. */
export function renderDetails(holder: HTMLElement, payment: Payment): Promise<void> {
  const onRetry = () => renderDetails(holder, payment);
  // Both handlers sit in one `then`, so the failed state with its retry stands for a failed load.
  // An error while painting goes to the caller instead.
  return load(payment).then(
    (loaded) => paintDetails(holder, payment, loaded),
    (error) => fill(holder, failedState(ipcErrorText(error, 'Failed to load links'), { onRetry })),
  );
}
