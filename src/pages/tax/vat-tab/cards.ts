/** A prepared run as cards. */
import type { ReturnDraft, ShownDocument, ShownVatRun, VatRunSummary } from '#core/vat/runs/record';
import { amountText } from '#pages/kit/amount';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, plainDot, statusDot } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { row, spacer, stack, withAside } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { indexBy } from '#shared/collections';
import { compareText, joinPresent, plural } from '#shared/text';
import { FILED, VAT_SCOPE_LABELS } from '#shared/vat-words';
import { noted } from '../parts';
import { typingTable } from '../profile/type-picker';
import { choicesOf, countryName, DASH, money, shortDay } from '../words';
import { documentName, outsideLine, type ReadinessAction, type ReadinessItem, ROUTE, refundNote } from './model';

/**
 * Limits on the rows drawn; the headings of both cards still count the whole list.
 */
const TO_CHECK_SHOWN = 40;
const UNRECOVERABLE_SHOWN = 20;

/**
 * These names serve twice: as the class of a card, and as what the tab searches for when a
 * readiness item scrolls to that card. Sharing the constant keeps the two the same.
 */
export const MOVEMENTS_CARD = 'tax-movements';
export const TO_CHECK_CARD = 'tax-to-check';

/** A line of a return, or a refund claim. */
export interface Figure {
  /** Of its row. */
  key: string;
  title: string;
  documents: readonly number[];
}

/**
 * What the cards need for one drawing. They hold no state of their own: the tab builds a new view
 * when it paints, and clicks go back to it through these callbacks.
 */
export interface RunView {
  preview: ShownVatRun;
  items: ReadinessItem[];
  /**
   * Decides only the wording of the chip on a return.
   */
  isQuarter: boolean;
  /** The company's seat, through whose portal an EU refund is claimed. */
  seat: string | null;
  /**
   * The document now open, whose row is marked as selected; null marks no row.
   */
  openId: number | null;
  /**
   * A readiness item names its action, and the function is looked up here. The Record type makes a
   * forgotten action a compile error.
   */
  actions: Record<ReadinessAction, () => unknown>;
  openDocument(invoiceId: number): unknown;
  /** Lists the documents behind a figure, so that a person can also put right what Tolvik had no question about. */
  openDocuments(figure: Figure): unknown;
  openReport(): void;
  /**
   * Offered on the movements card while some movements are still to be typed.
   */
  prepareAgain(): unknown;
}

type Documents = ReadonlyMap<number, ShownDocument>;

/**
 * An item without an action becomes a plain row: its key and its handler both stay undefined, so
 * there is nothing to open.
 */
function readinessCard({ items, actions }: RunView): HTMLElement {
  const entries = items.map(({ text, tone, action }) =>
    listRow({
      start: plainDot(tone),
      title: text,
      wrap: true,
      key: action && text,
      onOpen: action && (() => void actions[action]()),
    }),
  );
  return card({ title: 'Before it goes', flush: true, class: 'tax-ready' }, list(entries));
}

/**
 * The words carry the sign of netDue and the amount is shown without it: -80 reads "Net VAT to
 * reclaim" with 80, and zero reads as to pay.
 */
function returnCard(draft: ReturnDraft, view: RunView): HTMLElement {
  const { country, vatNumber, currency, lines, netDue, otherFiling } = draft;
  const title = `${countryName(country)} return · ${vatNumber ?? 'no registration'} · ${currency}`;
  // Country and currency are part of the key because the same code can stand on two returns: code
  // 10 gives "DE EUR 10" on one and "FR EUR 10" on the other. The row attribute and the opened
  // figure both use this function, so that they match.
  const keyOf = ({ code }: ReturnDraft['lines'][number]) => `${country} ${currency} ${code}`;
  const footer = [
    linkButton('Full report', view.openReport),
    spacer(),
    strong(netDue >= 0 ? 'Net VAT to pay' : 'Net VAT to reclaim'),
    strong(amountText(money(Math.abs(netDue), currency))),
  ];
  // A draft marked with another filing gets a warning chip with an explanation. Otherwise the chip
  // says whether the period is a quarter.
  const filed = otherFiling
    ? chip(FILED[otherFiling], 'warn', {
        title: 'These days are no return of this state. Its figures are for comparison.',
      })
    : chip(view.isQuarter ? 'quarterly' : 'the period');
  return card(
    { title, chips: filed, footer, flush: true },
    table({
      label: title,
      rows: lines,
      // A line with no documents behind it cannot be opened, since the list would be empty.
      canOpen: ({ documents }) => documents.length > 0,
      onOpen: (line) => view.openDocuments({ key: keyOf(line), title: line.label, documents: line.documents }),
      rowAttributes: (line) => ({ 'data-key': keyOf(line) }),
      columns: [
        {
          title: 'Line',
          grow: true,
          wrap: true,
          // The legal reference and the number of documents share one note; the number is dropped
          // when there are none.
          cell: ({ label, cite, documents }) =>
            noted(label, joinPresent([cite, documents.length > 0 && plural(documents.length, 'document')])),
        },
        { title: 'Net', numeric: true, width: 148, cell: ({ net }) => (net === 0 ? '' : money(net, currency)) },
        { title: 'VAT', numeric: true, width: 148, cell: ({ vat }) => (vat === 0 ? DASH : money(vat, currency)) },
      ],
    }),
  );
}

/**
 * The conditions of a claim are the tooltip of a wrapper around its row. While the seat is
 * unknown, the country of the first return stands in for it, and that too is undefined when the
 * run has no returns.
 */
function refundsCard({ preview, seat, openDocuments }: RunView): HTMLElement {
  const { refunds, returns } = preview.summary;
  const claims = refunds.map((claim) => {
    const title = `${countryName(claim.country)} · ${ROUTE[claim.route]}`;
    // One country and route can have claims in several currencies or with several deadlines, so
    // both join the key. A claim without a deadline ends in the word null.
    const key = `${title} ${claim.currency} ${claim.deadline}`;
    return el(
      'div',
      { title: claim.conditions },
      listRow({
        title,
        subtitle: refundNote(claim, seat ?? returns[0]?.country),
        end: amountText(money(claim.vat, claim.currency)),
        wrap: true,
        key,
        // The row's key goes along with the documents, so that the opened figure can be matched to
        // the row it came from.
        onOpen: () => void openDocuments({ key, title, documents: claim.documents }),
      }),
    );
  });
  return card({ title: 'Refund claims', flush: true }, list(claims));
}

/**
 * Refund claims stand in a narrow column beside the returns; without claims the returns have the
 * width to themselves. The card for no return carries its own link to the full report, because
 * that link otherwise sits in the footers of the returns.
 */
function filings(view: RunView): HTMLElement {
  const { summary } = view.preview;
  const returns =
    summary.returns.length > 0
      ? summary.returns.map((draft) => returnCard(draft, view))
      : card(
          { title: 'No return', actions: linkButton('Full report', view.openReport) },
          muted('Nothing goes to a VAT return in this period.'),
        );
  return summary.refunds.length > 0
    ? withAside(returns, refundsCard(view), { width: 300 })
    : stack({ gap: 4 }, returns);
}

function movementsCard({ preview, prepareAgain }: RunView): HTMLElement {
  const { count, byScope, outsideFlows } = preview.summary.transactions;
  // The typing table gets just the movements whose scope is still to review; items of another
  // scope are counted in the chips but not offered here.
  const toType = preview.items.transactions.filter(({ scope }) => scope === 'review');
  // Scopes that count zero get no chip, and the one to review stands out as a warning.
  const chips = choicesOf(VAT_SCOPE_LABELS).map(
    ({ value, label }) =>
      byScope[value] > 0 && chip(`${label} ${byScope[value]}`, value === 'review' ? 'warn' : 'neutral'),
  );
  return card(
    {
      title: `Bank movements · ${count}`,
      class: MOVEMENTS_CARD,
      actions: toType.length > 0 && linkButton('Prepare the run again', prepareAgain),
    },
    count > 0 ? row({ wrap: true, gap: 1 }, chips) : muted('None in this period.'),
    toType.length > 0 && typingTable('Movements to type', toType),
    outsideFlows.length > 0 && muted(outsideLine(outsideFlows)),
  );
}

/** The earliest first. The core lists documents as they reached this device, which differs from one to the next. */
function byDay<Listed extends { invoiceId: number }>(listed: readonly Listed[], documents: Documents): Listed[] {
  // The date is looked up in the index by invoiceId; a document missing there sorts as one without
  // a date.
  const dayOf = ({ invoiceId }: Listed) => documents.get(invoiceId)?.date ?? '';
  // A sorted copy, so that the run's own list keeps its order.
  return listed.toSorted((one, other) => compareText(dayOf(one), dayOf(other)));
}

const daySpan = (date: string | null) => el('span', { class: 'k-muted tax-day' }, shortDay(date));

/**
 * Sorts by the documents' own dates, with no index needed, and draws the full list without a
 * limit.
 */
export function documentList(listed: readonly ShownDocument[], openDocument: RunView['openDocument']): HTMLElement {
  const rows = listed
    .toSorted((one, other) => compareText(one.date ?? '', other.date ?? ''))
    .map((document) =>
      listRow({
        key: `document-${document.invoiceId}`,
        start: daySpan(document.date),
        title: document.vendor || 'Document',
        subtitle: document.number && `No. ${document.number}`,
        onOpen: () => void openDocument(document.invoiceId),
      }),
    );
  return list(rows);
}

function toCheckCard({ preview, openId, openDocument }: RunView, documents: Documents): HTMLElement {
  const { review } = preview.summary;
  // Sorted before it is cut, so that the forty shown are the earliest and not the first to have
  // arrived.
  const shown = byDay(review, documents).slice(0, TO_CHECK_SHOWN);
  // A row shows one reason, the first; a document with an empty list of reasons reads "To decide".
  const rows = shown.map(({ invoiceId, reasons }) => {
    const listed = documents.get(invoiceId);
    return listRow({
      key: `document-${invoiceId}`,
      start: [statusDot('warn', 'To check'), daySpan(listed?.date ?? null)],
      title: documentName(listed),
      subtitle: reasons[0] ?? 'To decide',
      selected: invoiceId === openId,
      onOpen: () => void openDocument(invoiceId),
    });
  });
  const subtitle = 'Their VAT is not counted until decided';
  return card({ title: `To check · ${review.length}`, subtitle, flush: true, class: TO_CHECK_CARD }, list(rows));
}

function ecSalesCard({ ecSales }: VatRunSummary): HTMLElement {
  return card(
    { title: 'EC sales list · art. 262', flush: true },
    table({
      label: 'EC sales list',
      rows: ecSales,
      columns: [
        { title: 'Customer VAT', grow: true, cell: ({ customerVat }) => customerVat },
        { title: 'State', cell: ({ country }) => countryName(country) },
        { title: 'Kind', cell: ({ kind }) => kind },
        { title: 'Net', numeric: true, cell: ({ net, currency }) => money(net, currency) },
      ],
    }),
  );
}

/**
 * Cut to twenty after sorting, as with the documents to check. The reason follows the name within
 * the title, and the amount stands at the end of the row.
 */
function unrecoverableCard({ preview, openId, openDocument }: RunView, documents: Documents): HTMLElement {
  const { notRecoverable } = preview.summary;
  const shown = byDay(notRecoverable, documents).slice(0, UNRECOVERABLE_SHOWN);
  const rows = shown.map(({ invoiceId, reason, vat, currency }) =>
    listRow({
      title: [documentName(documents.get(invoiceId)), muted(` — ${reason}`)],
      end: amountText(money(vat, currency)),
      wrap: true,
      key: `document-${invoiceId}`,
      selected: invoiceId === openId,
      onOpen: () => void openDocument(invoiceId),
    }),
  );
  return card({ title: `VAT that cannot be recovered · ${notRecoverable.length}`, flush: true }, list(rows));
}

/**
 * The cards for readiness, filings and movements are drawn for every run, whatever it holds. The
 * other three give false when their list is empty, so no empty card appears.
 */
export function runCards(view: RunView): Child[] {
  const { summary, items } = view.preview;
  // One index serves both cards that list documents by id.
  const documents = indexBy(items.documents, ({ invoiceId }) => invoiceId);
  return [
    readinessCard(view),
    filings(view),
    movementsCard(view),
    summary.review.length > 0 && toCheckCard(view, documents),
    summary.ecSales.length > 0 && ecSalesCard(summary),
    summary.notRecoverable.length > 0 && unrecoverableCard(view, documents),
  ];
}
