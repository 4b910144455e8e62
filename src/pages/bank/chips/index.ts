/** The row of chips above the wallet, one for each bank of a company that has several. */
import './chips.css';
import { Landmark, Layers, Plus } from 'lucide';
import type { BankConnectionSummary, BankEntityOverview } from '#core/bank/entity';
import { brandMark } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip, statusDot } from '#pages/kit/chip';
import { type Content, classes, el, fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { moreButton } from '#pages/kit/menu';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { SERVICE_NAME, SUPPORT_EMAIL } from '#shared/addresses';
import type { Balances } from '#shared/balances';
import { isPortalKind } from '#shared/bank-kinds';
import { controls } from '../frame/markup';
import { bankRights } from '../rights';
import { bankSignals } from '../signals';
import { bankKinds, hasSeveralBanks } from '../state';
import { totalsText } from '../totals';
import { chipMenu, connect } from './menu';
import { type BankChip, bankChips } from './model';
import { ACTION_WORDS, chipWords, toConn, withAsOf } from './words';

/** How the row learns what to show, and the only way in which it changes the tab. */
export interface ChipsSource {
  /**
   * Must be the id of the company's primary record, because lastBankOverview compares it with
   * primaryId. Null means that no company is shown, and then nothing is read.
   */
  company(): number | null;
  /**
   * Null when all banks are shown together, which lights the "All banks" face.
   */
  lit(): number | null;
  /**
   * Asked at each paint, so a chip can turn to a warning without the overview being read again.
   */
  notLive(mcId: number): boolean;
  filter(mcId: number | null): void;
  signIn(mcId: number): unknown;
  refreshBank(mcId: number): unknown;
  statement(mcId: number): unknown;
  addBank(company: number): unknown;
  /**
   * The menu's take-over, Revolut set-up and confirmed actions call this once they have run,
   * because the last overview may no longer hold.
   */
  changed(): unknown;
}

let chipsSource: ChipsSource | undefined;
/**
 * Brought by the last read that was not overtaken, and null after a failed one. It may belong to a
 * company shown earlier, so take it through lastBankOverview.
 */
let lastOverview: BankEntityOverview | null = null;
/**
 * Counts the reads begun, so that each can tell after its await whether a later one has started.
 */
let reads = 0;

export function setBankChipsSource(source: ChipsSource): void {
  chipsSource = source;
}

/**
 * Hands out the overview only while its company is still the one shown, so a switch never paints
 * the former company's banks. With neither an overview nor a source, both sides are undefined and
 * the answer is still null.
 */
export function lastBankOverview(): BankEntityOverview | null {
  return lastOverview?.primaryId === chipsSource?.company() ? lastOverview : null;
}

/** Reads the company's banks again and paints the row. A read that was overtaken answers what is painted. */
export async function paintBankChips(): Promise<BankEntityOverview | null> {
  const company = chipsSource?.company() ?? null;
  reads += 1;
  const read = reads;
  // A failed read counts as no overview, so the row is emptied and does not keep chips that could
  // not be confirmed.
  const overview = company === null ? null : await bridge.bankEntityOverview(company).catch(() => null);
  // Both checks are needed. If read 1 returns after read 2 has begun, 1 differs from 2 and its
  // result is dropped; the company check catches a switch that has not started a read of its own.
  if (read !== reads || company !== chipsSource?.company()) return lastBankOverview();
  lastOverview = overview;
  // Paints from lastOverview, so the assignment has to come first.
  updateBankChips();
  return overview;
}

/** The tiles name their banks' kinds, which the same read brings. */
export async function paintChipsAndKinds(): Promise<void> {
  const overview = await paintBankChips();
  // A company of several banks adds one from the chips row.
  controls().addBank.hidden = !overview?.canAdd || overview.connections.length !== 1 || isViewOnlyEdition();
  // Only a kind that is new or has changed is news; otherwise every read would have the wallet
  // painted again.
  const news = overview?.connections.filter(({ mcId, kind }) => bankKinds.get(mcId) !== kind) ?? [];
  for (const { mcId, kind } of news) bankKinds.set(mcId, kind);
  // Signalled after the map is filled, so that whoever repaints finds the new kinds there.
  if (news.length > 0 && hasSeveralBanks()) bankSignals().walletChanged({ animate: false });
}

/** Paints the row from what was read last. */
export function updateBankChips(): void {
  const row = controls().chips;
  const overview = lastBankOverview();
  // Each paint builds new buttons, which would drop the keyboard focus. Its position is noted here
  // and the button at that place is focused afterwards; -1, or a place that is gone, finds no
  // button and focuses nothing.
  const focused = [...row.querySelectorAll('button')].findIndex((control) => control.matches(':focus'));
  // One bank leaves nothing to choose between, so the row appears from two banks on.
  fill(row, chipsSource && overview && overview.connections.length > 1 && chipsOf(chipsSource, overview));
  row.hidden = !row.hasChildNodes();
  row.querySelectorAll('button')[focused]?.focus();
}

function chipsOf(source: ChipsSource, overview: BankEntityOverview): Content {
  const { connections, canAdd, companyName, primaryId } = overview;
  const rights = bankRights();
  const lit = source.lit();
  // Keeps the order of connections, since each bank below finds its model by index. All go in
  // together because a bank's name depends on whether another one shares it.
  const models = bankChips(
    connections.map((bank) => toConn(bank, canAdd)),
    { ...rights, lit },
  );
  const all = face({
    isLit: lit === null,
    title: `Every bank of ${companyName} together`,
    mark: icon(Layers),
    name: 'All banks',
    totals: overview.totals,
    onClick: () => source.filter(null),
  });
  return [
    el('div', { class: classes('bank-chip', lit === null && 'lit') }, all),
    ...connections.map((bank, index) => models[index] && bankChip(source, overview, bank, models[index])),
    canAdd &&
      !rights.readOnly &&
      button('Add a bank', {
        kind: 'quiet',
        icon: Plus,
        title: 'Add a bank to this company',
        onClick: () => source.addBank(primaryId),
      }),
    rights.readOnly &&
      el(
        'span',
        { class: 'k-muted', title: 'The oldest of the banks’ copies — the totals are only as fresh as that' },
        withAsOf(`From ${SERVICE_NAME}`, overview.asOf),
      ),
  ];
}

/**
 * Draws on two views of one bank: the summary as it was read, and the model that bankChips made of
 * it for this person's rights.
 */
function bankChip(source: ChipsSource, overview: BankEntityOverview, bank: BankConnectionSummary, model: BankChip) {
  const { mcId, ledgerAt } = bank;
  const { readOnly, mayHold } = bankRights();
  const supportEmail = overview.supportEmail || SUPPORT_EMAIL;
  const words = chipWords(model, { ledgerAt, wasLate: source.notLive(mcId), readOnly, supportEmail });
  // The words say "off" where the dot and the chip take "neutral".
  const tone = words.dot === 'off' ? 'neutral' : words.dot;
  const { ownershipTag, viewOnly } = model;
  // The state is empty for a view-only bank and for one that offers a code, so neither shows a
  // state chip. A bank in set-up gets a Connect button in that place when the person may hold it.
  return el(
    'div',
    { class: classes('bank-chip', model.lit && 'lit') },
    face({
      isLit: model.lit,
      title: words.title,
      mark: isPortalKind(model.kind) ? brandMark(16) : icon(Landmark),
      name: [model.name, statusDot(tone, words.dotLabel)],
      totals: model.totals,
      onClick: () => source.filter(mcId),
    }),
    words.state &&
      (bank.state === 'setup' && mayHold
        ? button(ACTION_WORDS.connect, { size: 'small', onClick: () => connect({ source, overview, bank }) })
        : chip(words.state, tone)),
    words.offersCode &&
      button('Sign in with a code', {
        size: 'small',
        title: `Your login is saved on ${SERVICE_NAME} — only the bank’s one-time code is asked`,
        onClick: () => source.signIn(mcId),
      }),
    viewOnly &&
      !readOnly &&
      chip(withAsOf('View only', ledgerAt), 'neutral', { title: withAsOf(`From ${SERVICE_NAME}`, ledgerAt) }),
    ownershipTag && chip(ownershipTag.text, ownershipTag.tone, { title: `Write to ${supportEmail}` }),
    !readOnly && moreButton(`${bank.bankName} — actions`, () => chipMenu({ source, overview, bank })),
  );
}

interface Face {
  isLit: boolean;
  title: string;
  mark: Content;
  name: Content;
  totals: Balances;
  onClick: () => void;
}

/**
 * The face is a button of its own beside the chip's other buttons, as HTML does not allow one
 * button inside another. aria-pressed tells assistive technology what the lit class shows, and a
 * dash stands in when there are no totals to write.
 */
function face({ isLit, title, mark, name, totals, onClick }: Face): HTMLElement {
  const element = el(
    'button',
    { type: 'button', class: classes('bank-chip-face', isLit && 'lit'), title, 'aria-pressed': String(isLit) },
    mark,
    el('span', { class: 'bank-chip-name' }, name),
    el('span', { class: 'bank-chip-totals k-truncate' }, totalsText(totals) || '—'),
  );
  element.addEventListener('click', onClick);
  return element;
}
