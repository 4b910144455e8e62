/** The cash book in the bank's ledger: a chip on a line that is booked, and a menu entry on one that could be. */
import type { LinkedLines } from '#core/cash/book/linked-lines';
import type { CashBook } from '#core/cash/book/records';
import { bankState, rowHeadRepaint, rowKey, rowMc } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import type { MenuItem } from '#pages/kit/menu';
import { toast } from '#pages/kit/toast';
import { hasShell, openInShell } from '#pages/navigation/routes/open-in-shell';
import type { StoredTransaction } from '#shared/bank-records';
import type { BankLineKind } from '#shared/cash/move-kinds';
import { answerOf, warned } from './answers';
import { bankLineOffer, bankLineWords } from './bank-line-offer';

interface CashLines {
  book: CashBook;
  linked: LinkedLines;
}

export interface BookedLine {
  company: number;
  book: string;
  kind: BankLineKind;
}

/** Null for a company whose cash book is off, or could not be read. */
const byCompany = new Map<number, CashLines | null>();
/** Each company's newest load, running or ended. */
const loads = new Map<number, Promise<CashLines | null>>();

async function readLines(company: number): Promise<CashLines | null> {
  if ((await bridge.cashSwitches())[company] !== true) return null;
  const [read, linked] = await Promise.all([bridge.cashBook(company), bridge.cashLinkedLines(company)]);
  return read.ok ? { book: read.book, linked } : null;
}

/** A head whose facts are the same does not draw itself again. */
function repaintHeads(): void {
  for (const row of document.querySelectorAll('#txn-list .txn-row')) rowHeadRepaint.get(row)?.();
}

/** Loads what the ledger on screen needs of its company's cash book, once, and then has the rows show it. */
export async function primeCashLines(): Promise<void> {
  const { company } = bankState.scope;
  if (company === null || loads.has(company)) return;
  const load = readLines(company).catch(() => null);
  loads.set(company, load);
  const lines = await load;
  if (loads.get(company) !== load) return;
  byCompany.set(company, lines);
  repaintHeads();
}

/** What was known stays until the next load has answered, so that no chip blinks. */
function outdate(companies: readonly number[]): void {
  for (const company of companies) loads.delete(company);
  if (document.querySelector('#txn-list .txn-row')) void primeCashLines();
}

export function initCashLines(): void {
  bridge.onCashChanged((company) => outdate([company]));
  bridge.onFeaturesChanged(() => outdate([...loads.keys()]));
}

function linesFor({ id }: StoredTransaction): (CashLines & { company: number }) | null {
  const { company } = bankState.scope;
  if (company === null || id === null) return null;
  const lines = byCompany.get(company);
  return lines ? { ...lines, company } : null;
}

export function bookedLineOf(txn: StoredTransaction): BookedLine | null {
  const lines = linesFor(txn);
  const kind = lines?.linked[rowKey(txn)];
  return kind ? { company: lines.company, book: lines.book.name, kind } : null;
}

export function cashLineChip({ company, book, kind }: BookedLine): HTMLElement {
  const { done, title } = bankLineWords(kind, book);
  if (!hasShell()) return chip(done, 'ok', { title });
  return chip(done, 'ok', { title: `${title} — open it`, onClick: () => openInShell('cash', company) });
}

export function cashRowAction(txn: StoredTransaction): MenuItem | null {
  const lines = linesFor(txn);
  const offer = lines && !bookedLineOf(txn) && bankLineOffer(txn, lines.book.boxes);
  if (!offer) return null;
  const words = bankLineWords(offer.kind, lines.book.name);
  const [bankMc, key] = [rowMc(txn), rowKey(txn)];
  return {
    label: words.action,
    async onSelect() {
      const answer = await answerOf(bridge.cashBankLine(lines.company, offer.box, bankMc, String(txn.id), offer.kind));
      if (!answer.ok) return toast(answer.error, { tone: 'error' });
      lines.linked[key] = offer.kind;
      toast(words.toast);
      warned(answer);
      repaintHeads();
    },
  };
}
