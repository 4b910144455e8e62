/** Finds an invoice on the network by its number and links it to a payment. */

import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { searchInput } from '#pages/kit/field';
import { dayWord, ipcErrorText } from '#pages/kit/format';
import { debounced } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankMoney } from '#shared/bank-records';
import { plural } from '#shared/text';
import { formatNumber } from '#shared/written-money';

type NetworkInvoice = Awaited<ReturnType<typeof bridge.linksSearchInvoices>>[number];

const SEARCH_PAUSE_MS = 250;
const MOST_FOUND = 30;
const PROMPT = 'Type a query.';

export function openInvoicePicker(mcId: number, transferId: string, onChanged: () => unknown, txn: BankMoney): void {
  const status = el('div', { class: 'k-muted', role: 'status' }, PROMPT);
  const results = list();
  // The number searched for last. Requests can overlap, so a reply is painted only while its
  // number still equals this one.
  let latest = '';

  // Waits for the bridge to store the link before anything else. If that call rejects, the toast,
  // the closing of the sheet and `onChanged` are all skipped, so the picker stays open.
  async function link({ id, invoice_number, total }: NetworkInvoice): Promise<void> {
    await bridge.linksLinkInvoice(mcId, transferId, { id, invoice_number, total: total ?? null, currency: null });
    toast(`Linked invoice ${invoice_number}`);
    // `sheet` is declared further down. That works because this function runs only from a click on
    // a result, after the sheet has been opened.
    sheet.close();
    await onChanged();
  }

  // Builds one result. Opening the row and pressing its button both lead to `link`, and a null
  // total or an unreadable due date shows as a dash.
  function lineOf(invoice: NetworkInvoice): HTMLElement {
    const total = invoice.total === null ? '—' : formatNumber(invoice.total);
    return listRow({
      title: invoice.invoice_number,
      subtitle: `due ${dayWord(invoice.due_date) || '—'} · ${invoice.status} · ${total}`,
      end: button('Link', { size: 'small', onClick: () => link(invoice) }),
      onOpen: () => link(invoice),
    });
  }

  async function search(number: string): Promise<void> {
    // Set before the check for an empty box, so that clearing the box also makes a search still
    // under way out of date. Otherwise its matches would appear under the prompt.
    latest = number;
    fill(results);
    fill(status, number ? 'Searching…' : PROMPT);
    if (!number) return;
    try {
      // The sign of the payment is dropped: one of -118 is searched as 118. An empty currency goes
      // out as null.
      const query = { number, limit: MOST_FOUND, amount: Math.abs(txn.amount), currency: txn.currency || null };
      const found = await bridge.linksSearchInvoices(mcId, query);
      if (latest !== number) return;
      fill(status, found.length > 0 ? plural(found.length, 'match', 'matches') : 'No invoices match.');
      fill(results, found.map(lineOf));
    } catch (error) {
      // A failure of an overtaken search is ignored too, or it would overwrite the status of the
      // newer one.
      if (latest === number) fill(status, `Search failed: ${ipcErrorText(error)}`);
    }
  }

  const box = searchInput({ placeholder: 'Search invoice number…', onInput: (typed) => searchSoon(typed.trim()) });
  box.classList.add('invoice-search');
  const sheet = openSheet({
    card: sheetCard({
      title: `Link a ${SERVICE_NAME} invoice`,
      note: `Type the invoice number. ${SERVICE_NAME} shows an invoice when this payment’s amount matches it, or when it is already yours.`,
      body: [box, status, results],
      footer: button('Close', { onClick: () => sheet.close() }),
    }),
  });
  // Declared last because the debounce is tied to the sheet's signal, which exists only once the
  // sheet is open. The search box above refers to it only from inside its input handler.
  const searchSoon = debounced(sheet.signal, SEARCH_PAUSE_MS, search);
}
